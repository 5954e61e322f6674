/** What needs Node: its cryptography, its file system, or the script parser that only engineers' checks use. */

export * from './basics/durable-files.ts'
export * from './basics/machine-time.ts'
export * from './basics/private-files.ts'
export * from './checks/expression-tags.ts'
export * from './checks/parse-project.ts'
export * from './checks/project-checks.ts'
export * from './folder/save-project-folder.ts'
export * from './packages/deploy-kit.ts'
export * from './packages/signatures.ts'
export * from './packages/station-package.ts'
export * from './passwords/seal-keys.ts'
export * from './passwords/sealed-passwords.ts'
