import { base64ToBytes } from '@zelmora/basics'
import type { Project } from '../records/project.ts'
import type { Asset } from '../records/styles-and-assets.ts'
import { repeatsTooMuch } from './repeated-parts.ts'

type AssetUrls = (id: string) => string | undefined

const NO_ASSETS: AssetUrls = () => undefined
const resolversOfLists = new WeakMap<readonly Asset[], AssetUrls>()

/** The asset as a data URL, when its bytes are loaded and a browser can draw it. */
function assetDataUrl(asset: Pick<Asset, 'mime' | 'data'> | undefined): string | undefined {
  return asset?.data && !isEndless(asset) ? `data:${asset.mime};base64,${asset.data}` : undefined
}

/** Whether the asset is a picture that would keep a browser busy without end. */
export function isEndless({ mime, data }: Pick<Asset, 'mime' | 'data'>): boolean {
  if (mime !== 'image/svg+xml' || !data) return false
  return repeatsTooMuch(new TextDecoder().decode(base64ToBytes(data)))
}

/** Gives the data URL of an asset by its id. Every caller shares it, so each long text is built once. */
export function assetResolver(project: Pick<Project, 'assets'>): AssetUrls {
  if (!project.assets) return NO_ASSETS
  const known = resolversOfLists.get(project.assets)
  if (known) return known
  const assets = new Map(project.assets.map((asset) => [asset.id, asset]))
  const urls = new Map<string, string | undefined>()
  const resolver: AssetUrls = (id) => {
    if (!urls.has(id) && assets.has(id)) urls.set(id, assetDataUrl(assets.get(id)))
    return urls.get(id)
  }
  resolversOfLists.set(project.assets, resolver)
  return resolver
}

/** What a data URL holds, as text. */
export function dataUrlText(url: string): string | undefined {
  const comma = url.indexOf(',')
  if (!/^data:/i.test(url) || comma < 0) return undefined
  const payload = url.slice(comma + 1)
  if (!/;base64/i.test(url.slice(0, comma))) return unescaped(payload)
  return new TextDecoder().decode(base64ToBytes(payload))
}

function unescaped(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // Browsers pass over an escape that stands for nothing, and read the rest.
    return text.replace(/%([\da-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
  }
}
