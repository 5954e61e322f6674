export function FirstRun(_: { kiosk: boolean; hostname?: string | undefined }) {
  return null
}
