/** Whether somebody has touched, clicked or typed in the last seconds. Otherwise things happen by themselves. */
export function someoneActs(): boolean {
  return globalThis.navigator?.userActivation?.isActive ?? true
}
