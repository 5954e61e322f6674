import { isRecord } from '@zelmora/basics'
import type { TagValue, Vqt } from '@zelmora/plugin-api'
import type { Project } from '@zelmora/project-schema'
import { ShapesIcon } from 'lucide-react'
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useTagsVersion } from '../../engine/engine-hooks.ts'
import { QualityOverlay } from '../../values/quality-overlay.tsx'
import { worstMark } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { DESIGN_PREVIEW, VISIBLE, type WidgetDef } from '../shared/definition.ts'
import { designSample } from '../shared/preview.ts'
import { decoded, inlineSvg, safePicture } from './safe-picture.ts'
import {
  applySymbolParts,
  parsePartLines,
  parseValueColors,
  partTagNames,
  resolveSymbolParts,
} from './symbol-parts.ts'
import './svg-symbol.css'

export const svgSymbol: WidgetDef = {
  type: 'core.svgSymbol',
  name: 'SVG symbol',
  category: 'Process',
  icon: ShapesIcon,
  size: [160, 140],
  description:
    'Plant picture: an SVG asset whose named parts follow tags for colour, visibility, text, and rotation.',
  props: [
    {
      key: 'assetId',
      label: 'SVG asset',
      kind: 'asset',
      default: '',
      help: 'Choose a project image. SVG bytes paint the symbol.',
    },
    {
      key: 'parts',
      label: 'Parts',
      kind: 'rows',
      default: [],
      columns: [
        { key: 'id', label: 'Part id', kind: 'svg-id' },
        { key: 'fill', label: 'Fill', kind: 'tag' },
        { key: 'visible', label: 'Visible', kind: 'tag' },
        { key: 'text', label: 'Text', kind: 'tag' },
        { key: 'rotate', label: 'Rotate', kind: 'tag' },
      ],
      help: 'Part id is chosen from the SVG when its ids can be read. Each other field is empty or a tag id.',
    },
    {
      key: 'colors',
      label: 'Value colours',
      kind: 'rows',
      default: [],
      columns: [
        { key: 'value', label: 'Value', kind: 'number' },
        { key: 'color', label: 'Colour', kind: 'color' },
      ],
      help: 'A numeric fill tag uses this list. The number is not a CSS colour.',
    },
    DESIGN_PREVIEW,
  ],
  binds: [VISIBLE],
  render: SvgSymbol,
}

function SvgSymbol(ctx: WidgetCtx) {
  const { client, el, mode } = ctx
  const isLive = mode === 'live'
  const lines = parsePartLines(el.props.parts)
  const names = isLive ? partTagNames(lines) : []
  useTagsVersion(names)
  const markup = useSymbolMarkup(ctx)
  const picture = useMemo(() => safePicture(markup), [markup])
  const read = (name: string) => (isLive ? client?.values.get(name)?.v : designValue(ctx, name))
  const parts = resolveSymbolParts(lines, read, isLive, parseValueColors(el.props.colors), ctx.locale)

  const host = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (!picture) return
    // The picture gets a document tree of its own, since drawing programs use the same names for the classes and
    // gradients of every picture.
    const tree = host.current!.shadowRoot ?? host.current!.attachShadow({ mode: 'open' })
    tree.replaceChildren(picture)
  }, [picture])
  useLayoutEffect(() => {
    const tree = host.current?.shadowRoot
    if (tree) return applySymbolParts(tree, parts)
  })
  if (!picture) return <div className="hmi-symbol-missing">SVG symbol</div>

  const doubts = names.map(
    (name) => client?.values.get(name) ?? (client?.answered(name) ? UNKNOWN : undefined),
  )
  return (
    <>
      <div className="hmi-symbol">
        <div ref={host} />
      </div>
      <QualityOverlay {...worstMark(doubts)} />
    </>
  )
}

const UNKNOWN: Pick<Vqt, 'q'> = { q: 'uncertain' }

function designValue(ctx: WidgetCtx, name: string): TagValue | undefined {
  const { designState } = ctx.el.props
  const chosen = isRecord(designState) ? designState.value : undefined
  const tag = ctx.tag(name)
  const hasSample =
    tag?.dataType !== 'string' || (tag.source.type === 'memory' && tag.source.initial !== undefined)
  return (chosen ?? (hasSample ? designSample(tag) : undefined)) as TagValue | undefined
}

/** The markup of the asset, or of the property "svg", which older projects have. Empty while there is none. */
function useSymbolMarkup(ctx: WidgetCtx): string {
  const { assets } = ctx.project
  const { assetId, svg } = ctx.el.props
  const known = useMemo(() => {
    const text = svgFromAsset({ assets }, assetId)
    return text === undefined ? inlineSvg(svg) : { text }
  }, [assets, assetId, svg])
  const url = known && 'url' in known ? known.url : undefined
  const [fetched, setFetched] = useState('')
  useEffect(() => {
    if (url === undefined) return
    const end = new AbortController()
    const show = (text: string) => {
      if (!end.signal.aborted) setFetched(text)
    }
    fetch(url, end)
      .then((response) => (response.ok ? response.text() : ''))
      .then(show, () => show(''))
    return () => end.abort()
  }, [url])
  if (known && 'text' in known) return known.text
  return url === undefined ? '' : fetched
}

function svgFromAsset({ assets }: Pick<Project, 'assets'>, assetId: unknown): string | undefined {
  const asset = assets?.find(({ id }) => id === assetId)
  if (asset?.mime !== 'image/svg+xml' || !asset.data) return undefined
  return decoded(asset.data).trim() || undefined
}
