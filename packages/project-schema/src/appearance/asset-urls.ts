import type { Project } from '../records/project.ts'
import type { Asset } from '../records/styles-and-assets.ts'

type AssetUrls = (id: string) => string | undefined

const NO_ASSETS: AssetUrls = () => undefined
const resolversOfLists = new WeakMap<readonly Asset[], AssetUrls>()

/** The asset as a data URL, when its bytes are loaded. */
function assetDataUrl(asset: Pick<Asset, 'mime' | 'data'> | undefined): string | undefined {
  return asset?.data ? `data:${asset.mime};base64,${asset.data}` : undefined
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
