const MAX_REDIRECTS = 5

interface OriginRequest extends RequestInit {
  headers: Record<string, string>
}

/**
 * Fetches an address and follows redirects. A request with headers stays on its origin, so that no stranger gets them:
 * a redirect to another one is itself the answer. `approve` may refuse an address by an exception.
 */
export async function fetchFromOrigin(
  fetch: typeof globalThis.fetch,
  start: string | URL,
  request: OriginRequest,
  approve: (url: URL) => void = () => {},
): Promise<Response> {
  const mayLeave = Object.keys(request.headers).length === 0
  let url = new URL(start)
  for (let redirects = 0; ; redirects += 1) {
    approve(url)
    const response = await fetch(url, { ...request, redirect: 'manual' }).catch((error) => {
      throw withCause(error, url)
    })
    const location = response.status >= 300 && response.status < 400 && response.headers.get('location')
    const next = location ? new URL(location, url) : undefined
    if (!next || redirects >= MAX_REDIRECTS || !(mayLeave || next.origin === url.origin)) return response
    await response.body?.cancel()
    url = next
  }
}

/** Adds the cause to the message, which is otherwise only "fetch failed". */
function withCause(error: Error, url: URL): Error {
  const cause = error.cause as { code?: string; message?: string } | undefined
  if (!cause) return error
  return new Error(`${url.host} cannot be reached (${cause.code ?? cause.message})`, { cause: error })
}
