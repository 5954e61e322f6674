/** What needs Node: its cryptography, file system or network, or the script parser, which no window needs. */

export * from './checks/dropped-values.ts'
export * from './checks/expression-tags.ts'
export * from './checks/parse-project.ts'
export * from './checks/project-checks.ts'
export { tagsWritten, withoutComments } from './checks/script-syntax.ts'
export * from './folder/save-project-folder.ts'
export * from './packages/deploy-kit.ts'
export * from './packages/signatures.ts'
export * from './packages/station-package.ts'
export * from './passwords/seal-keys.ts'
export * from './passwords/sealed-passwords.ts'
