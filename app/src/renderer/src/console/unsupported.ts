/** The answer of an engine that does not know the request, such as an older one. */
export type Unsupported = 'unsupported'

export function orUnsupported<Answer>(answer: Promise<Answer>): Promise<Answer | Unsupported> {
  return answer.catch((failure) => {
    if (failure?.code === 'unknown_method') return 'unsupported'
    throw failure
  })
}
