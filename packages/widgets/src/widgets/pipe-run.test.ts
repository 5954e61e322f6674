/*
 * Checks the path of a pipe from its raw corners to the finished string. The corners touch the
 * box's edges, so the inset shows in each result.
 */
import { expect, test } from 'vitest'
import { insetPipePoints, pipeDrawnThickness, pipeRunPath } from './pipe-run.tsx'

// In the flat box the thickness drops from 16 to 10, which leaves y = 5 as the only possible
// height.
test.each([
  [140, 96, 16, 'M8,8 L120,8 L120,80'],
  [140, 10, 16, 'M5,5 L120,5 L120,5'],
  [100, 96, 1, 'M1,1 L99,1 L99,80'],
])('a pipe stays in its box of %i by %i at thickness %i', (w, h, thickness, path) => {
  const corners = [
    { x: 0, y: 0 },
    { x: 120, y: 0 },
    { x: 120, y: 80 },
  ]
  expect(pipeRunPath(insetPipePoints(corners, w, h, pipeDrawnThickness(w, h, thickness)))).toBe(path)
})
