/*
 * Times `JSON.parse` with and without `Project.parse` on the same text, so the ratio shows what
 * the schema adds to reading.
 */
import { Project } from '@zelmora/project-schema'
import { makeProject } from './make-project.ts'
import { compareTimes } from './measure.ts'

const text = JSON.stringify(makeProject({ tags: 50_000, screens: 200, instances: 50 }))
const megabytes = Math.round(text.length / 1e6)

compareTimes(
  `reading a ${megabytes} MB project document against JSON.parse alone`,
  () => Project.parse(JSON.parse(text)),
  () => JSON.parse(text),
)
