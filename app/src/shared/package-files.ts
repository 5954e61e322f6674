/** Files that can be opened to deploy them, told apart by their names. */

export const isKit = (name: string) => /\.zmdeploy$/i.test(name)
export const isKitOrPackage = (name: string) => isKit(name) || /\.zmproj$/i.test(name)
export const isPasswordsFile = (name: string) => /\.zmsecrets$/i.test(name)

/** The largest package or kit that a station takes. */
export const KIT_MAX_BYTES = 256 * 2 ** 20

export const OPEN_THE_KIT = 'Open the deploy kit (.zmdeploy).'
export const TOO_LARGE = 'That file is too large to be a Zelmora package or deploy kit.'
