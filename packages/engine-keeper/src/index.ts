/** The rules of the desktop shell: keeps an engine running, a window alive and a key safe. */

export * from './boot-watch.ts'
export * from './engine-host.ts'
export * from './graceful-quit.ts'
export * from './hardening.ts'
export * from './host-data-key.ts'
