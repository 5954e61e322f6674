import { validateNodeId } from '@zelmora/project-schema'
import { type NodeId, resolveNodeId } from 'node-opcua-client'

/**
 * The node that an address means, or `undefined`. The namespace is cut off first, since the library looks for one
 * anywhere in a text: "ns=2;s=PLC1|ns=3;i=44" would be another node.
 */
export function nodeIdOf(address: string): NodeId | undefined {
  if (validateNodeId(address)) return undefined
  const [, namespace, id] = /^(?:ns=(\d+);)?(.+)$/s.exec(address.trim())!
  try {
    return resolveNodeId(id!, { defaultNamespaceIndex: Number(namespace ?? 0) })
  } catch {
    return undefined
  }
}
