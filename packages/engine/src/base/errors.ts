import type { FailureCode, SignInErrorCode } from '@zelmora/plugin-api'
import type { DbErrorCode } from '@zelmora/project-schema'

/** A failure that its caller tells apart by the code; the message is for people. */
class CodedError<Code extends string> extends Error {
  readonly code: Code

  constructor(code: Code, message: string) {
    super(message)
    this.code = code
  }
}

/** A request that is refused: its code and message go to the client as they are. */
export class RpcError extends CodedError<FailureCode> {}

/** A sign-in that is refused. */
export class AuthError extends CodedError<SignInErrorCode> {}

/** A connection password that cannot be stored. */
export class SecretError extends CodedError<'invalid' | 'secrets_unavailable'> {}

/** A call to a project database that failed. */
export class DbCallError extends CodedError<DbErrorCode> {}
