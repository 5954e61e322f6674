import { Project } from '@zelmora/project-schema'
import { checkProject } from '@zelmora/project-schema/node'
import { makeProject } from './make-project.ts'
import { compareTimes } from './measure.ts'

const text = JSON.stringify(makeProject({ tags: 50_000, screens: 200, instances: 50 }))
const halfText = JSON.stringify(makeProject({ tags: 25_000, screens: 100, instances: 50 }))
const project = Project.parse(JSON.parse(text))
const half = Project.parse(JSON.parse(halfText))

compareTimes(
  'all checks of a project of 50,000 tags and 200 screens against reading it',
  () => checkProject(project),
  () => Project.parse(JSON.parse(text)),
)

// The ratio is near 1 as long as a project of twice the size takes twice the time.
compareTimes(
  'all checks of the project against two of half its size',
  () => checkProject(project),
  () => [checkProject(half), checkProject(half)],
)
