/*
 * Supplies the gallery's buttons, navigation buttons, shapes, frame and text. Small helpers pair a
 * caption with an element of a fixed default size, and each sample adds the props or fields that
 * set it apart.
 */
import type { GalleryFamily, GalleryRow } from './samples.ts'

const click = [{ type: 'write', tag: 'Live.off', value: false }]
/**
 * `fields` is spread last, so a sample can add to the defaults or replace them. "Disabled" uses it
 * to bind `enabled` to Live.off, and "Own text style" to pass a text fill.
 */
const button = (caption: string, props: object, fields: object = {}): GalleryRow[number] => ({
  caption,
  element: { type: 'core.button', w: 160, h: 52, props, events: { click }, ...fields },
})
/**
 * No click action is given, as the target is the screenId prop. 'basics' is the name the gallery
 * test gives to this family's own screen, so the target exists.
 */
const nav = (caption: string, props: object, fields: object = {}): GalleryRow[number] => ({
  caption,
  element: { type: 'core.navButton', w: 200, h: 48, props, ...fields },
})
/**
 * The type is a parameter because one row mixes core.shape and core.polygon. The points of the
 * "Open" sample run from 4 to 116 and from 10 to 70, which keeps them inside the 120 by 80
 * element.
 */
const shape = (caption: string, type: string, props: object, fields: object = {}): GalleryRow[number] => ({
  caption,
  element: { type, w: 120, h: 80, props, ...fields },
})

export const basics: GalleryFamily = {
  rows: [
    [
      button('Standard', { label: 'Start P-101' }),
      button('Primary', { label: 'Start P-101', variant: 'primary' }),
      button('Danger', { label: 'Stop P-101', variant: 'danger' }),
      button('Disabled', { label: 'Start P-101' }, { tags: { enabled: 'Live.off' } }),
      button('Two lines', { label: 'Start the second pump by hand' }),
      button('Own text style', { label: 'Start' }, { text: { fill: { type: 'solid', color: '#4fb1d1' } } }),
    ],
    [
      nav('Navigation', { label: 'Water quality', screenId: 'basics' }),
      nav('Without a target', { label: 'Water quality' }),
      nav('Long label', { label: 'Water quality and energy of both works', screenId: 'basics' }),
    ],
    [
      shape('Rectangle', 'core.shape', {}),
      shape('Ellipse', 'core.shape', { kind: 'ellipse' }),
      shape('Polygon', 'core.polygon', {}),
      shape('Triangle, line 6', 'core.polygon', { sides: 3 }, { style: { strokeWidth: 6 } }),
      shape('Open', 'core.polygon', {
        regular: false,
        closed: false,
        points: [
          { x: 4, y: 70 },
          { x: 40, y: 10 },
          { x: 116, y: 60 },
        ],
      }),
    ],
    [
      {
        caption: 'Frame with a title',
        element: { type: 'core.frame', w: 320, h: 160, props: { title: 'Level control', subtitle: 'Auto' } },
      },
      {
        caption: 'Text',
        element: {
          type: 'core.text',
          w: 240,
          h: 32,
          props: { text: 'Northfield wet well', size: 20, weight: '600' },
        },
      },
    ],
  ],
}
