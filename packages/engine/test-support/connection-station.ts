import { memoryStation, placeProject } from './memory-station.ts'
import { PlayedDevice } from './played-device.ts'

/** A station with a small project whose connections are not started yet. Devices say only what the test plays. */
export function connectionStation(document: object) {
  const devices: PlayedDevice[] = []
  const lines: string[] = []
  const parts = memoryStation({
    dataDir: '/data',
    log: (level, message) => lines.push(`${level}: ${message}`),
    driverFactory(...given) {
      const device = new PlayedDevice(...given)
      device.silent = true
      devices.push(device)
      return device
    },
  })
  placeProject(parts, document)
  return { ...parts, passwords: parts.keys.secrets, devices, lines }
}
