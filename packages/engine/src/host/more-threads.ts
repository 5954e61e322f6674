/**
 * The system's searches for host names take threads for up to 10 s each, and only half of all threads: with the usual
 * four, two names that nobody answers for would keep the siren's webhook from being called. Called before the first
 * thread is needed, since they are all made then.
 */
export function allowMoreThreads(): void {
  process.env.UV_THREADPOOL_SIZE ??= '16'
}
