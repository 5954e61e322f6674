/**
 * The public keys (Ed25519, as PEM texts) that may sign updates. Where there are any, a feed without a valid signature
 * is refused. Without keys, updates are only protected by https. The list can hold a second key, so that the maker can
 * change over to it.
 */
export const UPDATE_KEYS: readonly string[] = []
