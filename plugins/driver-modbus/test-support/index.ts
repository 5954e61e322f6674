/** Devices to try the driver on. */
export * from './gateway.ts'
export * from './modbus-device.ts'
export * from './serial-device.ts'
export * from './test-device.ts'
