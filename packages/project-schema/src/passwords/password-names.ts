import type { Connection } from '../records/connections.ts'

/** The longest password that a station stores, in characters. */
export const SECRET_VALUE_MAX = 1024

const PASSWORD_NAME = /^[A-Za-z0-9_.:-]{1,128}$/
const RESERVED_NAMES = ['__proto__', 'constructor', 'prototype']

/** Whether a text may name a password in the station's password store. */
export function isSecretRef(name: unknown): name is string {
  return typeof name === 'string' && PASSWORD_NAME.test(name) && !RESERVED_NAMES.includes(name)
}

/** Why a value cannot be stored as a password, or null. */
export function secretValueProblem(value: unknown): string | null {
  if (typeof value !== 'string' || value === '') return 'Enter a password'
  if (value.length > SECRET_VALUE_MAX) return `A password has at most ${SECRET_VALUE_MAX} characters`
  if (value.includes('\0')) return 'A password cannot contain a NUL character'
  return null
}

/** The name under which a connection looks for its password when its settings give none. */
function defaultSecretRef(connectionId: string): string {
  return `connection:${connectionId}`
}

/** The name of the password that a connection signs in with, or null when it needs none. */
export function connectionSecretRef(connection: Connection): string | null {
  switch (connection.driver) {
    case 'modbus-tcp':
    case 'modbus-rtu':
      return null
    case 'opcua': {
      const { auth, secretRef } = connection.params
      return auth === 'username' ? secretRef || defaultSecretRef(connection.id) : null
    }
  }
}

export const SECRETS_MESSAGES = {
  secrets_invalid: 'This is not a Zelmora passwords file, or it was changed.',
  secrets_retired: 'This passwords file uses the retired built-in key. Build a new deploy kit.',
  secrets_mismatch: 'This passwords file belongs to another project or release.',
  secrets_locked: 'These passwords are sealed for other stations. Remove the file to install without them.',
  unlock_code_required: 'Type the unlock code to install these passwords.',
  bad_unlock_code: 'That unlock code does not open these passwords.',
  invalid_seal_key: 'That is not a Zelmora seal key.',
  invalid_secret: 'A password could not be sealed.',
}

export type SecretsErrorCode = keyof typeof SECRETS_MESSAGES

/** Why a passwords file or a seal key was refused, in words for the person who deploys. */
export class SecretsError extends Error {
  override readonly name = 'SecretsError'
  readonly code: SecretsErrorCode

  constructor(code: SecretsErrorCode, message = SECRETS_MESSAGES[code]) {
    super(message)
    this.code = code
  }
}
