export { PortRelay } from '../src/processes/port-relay.ts'
export { ForkedProcess } from '../src/processes/utility-process.ts'
export * from './test-window.ts'
export * from './virtual-screen.ts'
