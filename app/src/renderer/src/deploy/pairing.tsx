import { Button } from '@zelmora/ui'
import ExternalLink from 'lucide-react/icons/external-link'
import { useMemo } from 'react'
import type { RemotePairing, RemoteRelease, RemoteState } from '../../../shared/host-api.ts'
import { type HostState, host, ipcError, useHostState } from '../host.ts'
import { fmtDateTime } from '../page-context.ts'
import { encodeQr, type QrCode, qrPath } from './qr-code.ts'
import './pairing.css'

export const STATE_LABEL: Record<RemoteRelease['state'], string> = {
  downloading: 'Downloading',
  'awaiting-confirmation': 'Waiting for an engineer',
  scheduled: 'Scheduled',
  installing: 'Installing',
  installed: 'Installed',
  failed: 'Install failed',
  refused: 'Refused',
}

const REMOTE_STATE: HostState<RemoteState> = {
  ask: (host) => host.remote.state(),
  follow: (host, take) => host.remote.onState(take),
}

/** Where remote publishing stands; `null` until it is known. The setter takes the answers of its actions. */
export function useRemote(): [RemoteState | null, (state: RemoteState) => void] {
  return useHostState(REMOTE_STATE)
}

export const withoutScheme = (url: string) => url.replace(/^https?:\/\//, '')

interface PairingCodeProps {
  pairing: RemotePairing
  /** The fingerprint of the station's password key, when that can be used. */
  sealFingerprint?: string | undefined
  prefix: 'first-run' | 'remote'
  /** Whether the link can be opened. On a kiosk, a browser would be a way out of the operator's screens. */
  linkOpens?: boolean | undefined
  onCancel(): void
  onError(message: string): void
}

/** How to pair this station with an account: by phone, or on a computer. */
export function PairingCode(props: PairingCodeProps) {
  const { pairing, sealFingerprint, prefix, linkOpens = true, onCancel, onError } = props
  const link = pairing.verifyUrlComplete || pairing.verifyUrl
  const openLink = async () => {
    try {
      await host().remote.openPairLink()
    } catch (failure) {
      onError(ipcError(failure))
    }
  }
  return (
    <div className="zm-pairing" data-testid={`${prefix}-pairing`}>
      <QrCodeSvg text={link} size={220} testId={`${prefix}-qr`} />
      <p className="text">Scan it with a phone, or open this link on a computer and sign in:</p>
      {linkOpens ? (
        <button type="button" className="link" onClick={openLink} data-testid={`${prefix}-pair-link`}>
          {withoutScheme(link)} <ExternalLink aria-hidden size={14} />
        </button>
      ) : (
        <code className="link" data-testid={`${prefix}-pair-link`}>
          {withoutScheme(link)}
        </code>
      )}
      <p className="text">The code it carries</p>
      <code className="code" data-testid={`${prefix}-user-code`}>
        {pairing.userCode}
      </code>
      {sealFingerprint && (
        <div className="compare">
          <p className="text">When you approve, check that the account shows this station's key</p>
          <code className="fingerprint" data-testid={`${prefix}-seal-fp`}>
            {sealFingerprint}
          </code>
        </div>
      )}
      <p className="text">Valid until {fmtDateTime(Date.parse(pairing.expiresAt))}</p>
      <Button className="cancel" variant="ghost" size="sm" onClick={onCancel}>
        Cancel
      </Button>
    </div>
  )
}

interface QrCodeSvgProps {
  text: string
  /**
   * The picture is at most so many pixels wide. It takes a whole number of pixels for each module, since they would
   * otherwise be uneven.
   */
  size?: number | undefined
  testId?: string | undefined
}

/** A QR code, on white in every theme. Draws nothing when the text is too long. */
function QrCodeSvg({ text, size = 184, testId }: QrCodeSvgProps) {
  const code = useMemo(() => encodeOrNone(text), [text])
  if (!code) return null
  const units = code.size + 8
  const pixels = Math.max(Math.floor(size / units), 1) * units
  return (
    <svg
      role="img"
      aria-label="QR code of the pairing link"
      width={pixels}
      height={pixels}
      viewBox={`0 0 ${units} ${units}`}
      shapeRendering="crispEdges"
      data-version={code.version}
      data-testid={testId}
    >
      <rect width={units} height={units} fill="#fff" />
      <path d={qrPath(code)} fill="#000" />
    </svg>
  )
}

function encodeOrNone(text: string): QrCode | null {
  try {
    return encodeQr(text)
  } catch {
    return null
  }
}
