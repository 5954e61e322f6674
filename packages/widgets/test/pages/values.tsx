/*
 * Prints what the engine client knows about three tags, the session and the connections, as text
 * that a test can read by id.
 */
import { createRoot } from 'react-dom/client'
import { EngineContext, useConnections, useSession, useTagsVersion } from '../../src/engine/engine-hooks.ts'
import { connectPage } from '../../test-support/page-client.ts'

const client = connectPage()
/**
 * A tag without a value prints whether the engine has answered for it, so "not yet known" and
 * "does not exist" can look different.
 */
const TAGS = ['Level', 'Valve', 'Nowhere']

/** Shows what a view learns from the engine. */
function Values() {
  useTagsVersion(TAGS)
  const [session] = useSession()
  const connections = useConnections()
  return (
    <dl>
      {TAGS.map((tag) => (
        <dd key={tag} id={tag}>
          {JSON.stringify(client.values.get(tag) ?? { answered: client.answered(tag) })}
        </dd>
      ))}
      <dd id="user">{session?.user}</dd>
      <dd id="connections">{connections.map(({ diag }) => diag.status).join()}</dd>
    </dl>
  )
}

createRoot(document.getElementById('root')!).render(
  <EngineContext value={client}>
    <Values />
  </EngineContext>,
)
