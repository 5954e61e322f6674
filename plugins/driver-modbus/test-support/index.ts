/** Devices to try the driver on. */
export * from './modbus-device.ts'
