/**
 * The public keys (Ed25519, as PEM texts) that may sign updates. With any, a feed without a valid signature is refused;
 * with none, updates come over https alone. A second one allows the maker to change the key.
 */
export const UPDATE_KEYS: readonly string[] = []
