/** Devices to try the driver on. */
export * from './modbus-device.ts'
export * from './serial-device.ts'
export * from './test-device.ts'
