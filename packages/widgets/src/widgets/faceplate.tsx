import { isRecord } from '@zelmora/basics'
import { type ParamValue, type ParamValues, popupParams, type Size } from '@zelmora/project-schema'
import { AppWindowIcon } from 'lucide-react'
import { createContext, use } from 'react'
import { useTagsVersion } from '../engine/engine-hooks.ts'
import { maySee, useSystem } from '../system-api.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { Vacant } from './hosted-content.tsx'
import { P, type WidgetDef } from './shared/definition.ts'
import { screenEmbed } from './shared/frames.tsx'
import './faceplate.css'

export const faceplate: WidgetDef = {
  type: 'core.faceplate',
  name: 'Faceplate',
  category: 'Layout',
  icon: AppWindowIcon,
  size: [360, 240],
  description: 'A screen or popup scaled into this rectangle, with parameters',
  props: [
    {
      key: 'screenId',
      label: 'Screen',
      kind: 'screen',
      default: '',
      help: 'Id of a screen or popup. This screen cannot embed itself.',
    },
    {
      key: 'params',
      label: 'Parameters',
      kind: 'rows',
      default: [],
      columns: [
        { key: 'name', label: 'Name' },
        { key: 'value', label: 'Literal' },
        { key: 'tag', label: 'Tag', kind: 'tag' },
      ],
      help: 'A row is a literal value or a tag id. A tag wins when both are set.',
    },
  ],
  binds: [],
  render: Faceplate,
}

/** The ids of the screens around a faceplate, the outermost first. */
const FaceplateStack = createContext<readonly string[]>([])
/** Whether a faceplate around does not know its machine yet, and so hands on defaults. */
const WaitingAround = createContext(false)

/**
 * Faceplates nest no deeper than this: a screen with ten of them, each with ten others, would soon draw millions of
 * elements.
 */
const MAX_DEPTH = 6

function Faceplate(ctx: WidgetCtx) {
  const { project, client, mode, el } = ctx
  const params = parseFaceplateParams(el.props.params)
  const read = (tag: string) => client?.values.get(tag)?.v
  useTagsVersion(params.flatMap((param) => ('tag' in param ? [param.tag] : [])))
  const around = use(FaceplateStack)
  const isWaitingAround = use(WaitingAround)
  const system = useSystem()
  const { View } = screenEmbed

  const screenId = String(P<unknown>(ctx, 'screenId', '')).trim()
  if (screenId === '' || !View) return <Vacant>Faceplate</Vacant>
  const screen = project.screens.find(({ id }) => id === screenId)
  if (!screen) return <Vacant>Screen not found</Vacant>
  if (mode === 'live' && !maySee(system, screen)) return <Vacant>Not permitted</Vacant>
  const seen = around.at(-1) === ctx.screenId ? around : [...around, ctx.screenId]
  if (seen.includes(screenId) || seen.length > MAX_DEPTH) return <Vacant>cannot embed this screen</Vacant>

  const { scale, x, y } = faceplateFit(el, { w: screen.width, h: screen.height })
  // While the value of a tag is not known, the parameter's default may name another machine than the one that is meant.
  const isKnown = params.every((param) => 'value' in param || isParamValue(read(param.tag)))
  const isWaiting = !isKnown || isWaitingAround
  return (
    <FaceplateStack value={[...seen, screenId]}>
      <div className="hmi-faceplate">
        <div
          className={isKnown || mode === 'design' ? undefined : 'waiting'}
          inert={!isKnown || mode === 'design'}
          style={{ transform: `translate(${x}px, ${y}px) scale(${scale})` }}
        >
          <WaitingAround value={isWaiting}>
            <View
              key={screenId}
              project={project}
              screen={screen}
              mode={mode}
              params={popupParams(screen, faceplateParamValues(params, read))}
              vars={ctx.vars as ParamValues}
              isWaiting={isWaiting}
            />
          </WaitingAround>
        </div>
      </div>
    </FaceplateStack>
  )
}

type FaceplateParam = { name: string; tag: string } | { name: string; value: ParamValue }

export function parseFaceplateParams(rows: unknown): FaceplateParam[] {
  if (!Array.isArray(rows)) return []
  return rows.filter(isRecord).flatMap(({ name: given, value, tag }): FaceplateParam[] => {
    const name = typeof given === 'string' ? given.trim() : ''
    if (!/^[A-Za-z_]\w*$/.test(name)) return []
    if (typeof tag === 'string' && tag.trim() !== '') return [{ name, tag: tag.trim() }]
    return isParamValue(value) ? [{ name, value }] : []
  })
}

function isParamValue(value: unknown): value is ParamValue {
  return ['number', 'boolean', 'string'].includes(typeof value)
}

/**
 * The values of the parameters. Where a tag has no value, an earlier row of the same name counts, or else the
 * parameter's default.
 */
export function faceplateParamValues(
  params: readonly FaceplateParam[],
  read: (tag: string) => unknown,
): ParamValues {
  const values = params.map((param) => [param.name, 'tag' in param ? read(param.tag) : param.value] as const)
  return Object.fromEntries(values.filter(([, value]) => isParamValue(value))) as ParamValues
}

/** The scale and the place at which a screen is as large as the box allows, in its middle. */
export function faceplateFit(box: Size, screen: Size): { scale: number; x: number; y: number } {
  const scale = Math.min(box.w / screen.w, box.h / screen.h)
  return { scale, x: (box.w - screen.w * scale) / 2, y: (box.h - screen.h * scale) / 2 }
}
