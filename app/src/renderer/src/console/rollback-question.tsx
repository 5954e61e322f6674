/*
 * Confirms a rollback to a stored deployment. Opening the question sends the package file to the
 * engine for inspection, and the confirm button stays disabled until the result is there. The
 * caller then gets back the same inspection that was on display. A failed inspection shows its
 * text instead, and leaves nothing to confirm.
 */
import type { RollbackInspection, SiteFileChange, StoredDeployment } from '@zelmora/plugin-api'
import { Button, Dialog } from '@zelmora/ui'
import { useEngine } from '@zelmora/widgets'
import { useEffect, useState } from 'react'
import { ValueChanges } from '../deploy/value-changes.tsx'
import { ipcError } from '../host.ts'
import { fmtDateTime } from '../page-context.ts'

const SITE_CHANGES: Record<SiteFileChange, string> = {
  edited: 'site.json was edited on this station. It stays as it is.',
  deleted: 'site.json was deleted on this station. It does not come back.',
}

interface RollbackQuestionProps {
  deployment: StoredDeployment
  onCancel(): void
  /**
   * Hands over the whole inspection, so that the caller can send its `replaces` along with the
   * rollback.
   */
  onConfirm(inspection: RollbackInspection): void
}

/** Asks before a rollback. The question opens once it can tell which devices the package's project would reach. */
export function RollbackQuestion({ deployment, onCancel, onConfirm }: RollbackQuestionProps) {
  const { file, name, version, ts } = deployment
  const client = useEngine()
  const [inspection, setInspection] = useState<RollbackInspection>()
  // Set when the inspection fails. While both this and `inspection` are undefined, the dialog says
  // that it is still reading.
  const [refusal, setRefusal] = useState<string>()
  useEffect(() => {
    // Without a client nothing is asked, and the effect runs again once there is one. The failure
    // is handled in the second argument of `then`, so the promise does not end as an unhandled
    // rejection.
    client?.call('project.inspectRollback', { file }).then(setInspection, (failure) => {
      setRefusal(ipcError(failure))
    })
  }, [client, file])
  return (
    <Dialog
      className="zm-rollback"
      open
      onOpenChange={onCancel}
      title={`Roll back to ${version ? `${name} ${version}` : name}?`}
      description={`Deployed ${fmtDateTime(ts)}. Its accounts and their passwords come back with it.`}
      footer={
        <>
          <Button variant="ghost" size="lg" onClick={onCancel}>
            Cancel
          </Button>
          <Button
            variant="primary"
            size="lg"
            disabled={!inspection}
            onClick={() => inspection && onConfirm(inspection)}
          >
            Roll back
          </Button>
        </>
      }
    >
      {refusal !== undefined && (
        <p role="alert" className="refusal">
          {refusal}
        </p>
      )}
      {refusal === undefined && !inspection && <p>Reading the package…</p>}
      {inspection && <Consequences inspection={inspection} />}
    </Dialog>
  )
}

/**
 * Connections get a sentence even when none changes, since that is an answer too. An unchanged
 * site file and an empty list of site values add nothing.
 */
function Consequences({ inspection }: { inspection: RollbackInspection }) {
  const { connections, siteChange, siteValues } = inspection
  return (
    <>
      {siteChange && <p>{SITE_CHANGES[siteChange]}</p>}
      {connections.length === 0 && <p>All connections keep their addresses.</p>}
      {connections.length > 0 && (
        <>
          <h3>Connections with another address</h3>
          <ValueChanges changes={connections} />
        </>
      )}
      {siteValues.length > 0 && (
        <>
          <h3>Changed site values</h3>
          <ValueChanges changes={siteValues} />
        </>
      )}
    </>
  )
}
