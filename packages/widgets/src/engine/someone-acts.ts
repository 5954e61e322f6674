/** False where nobody has touched, clicked or typed in the last seconds: what happens then, happens by itself. */
export function someoneActs(): boolean {
  return globalThis.navigator?.userActivation?.isActive ?? true
}
