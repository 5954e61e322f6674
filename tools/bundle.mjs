// Bundles TypeScript entries for Node, each into one file.
import { buildSync } from 'esbuild'

export function bundle(options) {
  buildSync({
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    // Packages with binary parts must be loaded from where they are installed.
    external: ['better-sqlite3', '@node-rs/argon2', 'serialport', 'node-opcua-client'],
    // CommonJS packages in the bundle ask for Node's own modules with it.
    banner: {
      js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);",
    },
    logLevel: 'warning',
    ...options,
  })
}
