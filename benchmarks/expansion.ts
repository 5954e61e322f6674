import { Project, resolveScreen } from '@zelmora/project-schema'
import { ELEMENTS_PER_INSTANCE, makeProject } from './make-project.ts'
import { compareTimes } from './measure.ts'

/** Expands a screen to so many elements. For each instance, it has one element of its own. */
function expansionOf(elements: number) {
  const instances = Math.round(elements / (ELEMENTS_PER_INSTANCE + 1))
  const project = Project.parse(makeProject({ tags: 5000, screens: 1, instances }))
  return () => resolveScreen(project, project.screens[0]!, { vars: { SITE: 'North' } })
}

const expand = expansionOf(2000)
const records = expand()

// One animation frame is 16 ms.
compareTimes(
  'expanding a screen of 2,000 elements against writing them as JSON',
  expand,
  () => JSON.stringify(records),
  50,
)

// The ratio is near 1 as long as twice the elements take twice the time.
compareTimes(
  'expanding a screen of 4,000 elements against two of 2,000',
  expansionOf(4000),
  () => [expand(), expand()],
  50,
)
