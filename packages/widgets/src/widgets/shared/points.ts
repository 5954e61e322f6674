import { finiteNumber, isRecord } from '@zelmora/basics'

export interface Point {
  x: number
  y: number
}

/** The corners in a property, as pixels of the box. They do not change with the size of the box. */
export function parsePoints(points: unknown): Point[] {
  if (!Array.isArray(points)) return []
  return points.flatMap((point: unknown) => {
    const { x, y } = isRecord(point) ? { x: finiteNumber(point.x), y: finiteNumber(point.y) } : {}
    return x === undefined || y === undefined ? [] : [{ x, y }]
  })
}
