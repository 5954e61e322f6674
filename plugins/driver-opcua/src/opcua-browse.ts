/*
 * Lists what the forward hierarchical references of one node lead to, then asks for the data types
 * of the variables among them. A bad status on any page fails the whole call. The types are only a
 * hint, written into the node objects that are returned, so the list stays complete when reading
 * them fails.
 */
import type { BrowseNode } from '@zelmora/plugin-api'
import { AttributeIds, BrowseDirection, type BrowseResult, NodeClass } from 'node-opcua-client'
import { nodeIdOf } from './node-id.ts'
import type { OpcUaClient } from './opcua-client.ts'
import { zelmoraTypeFromUa } from './opcua-values.ts'

const OBJECTS_FOLDER = 'i=85'
const EVERY_RESULT_FIELD = 63

/** The children of a node, with the addresses that the server has for them now. */
export async function browseNode(client: OpcUaClient, address: string): Promise<BrowseNode[]> {
  // One session for all pages, since a continuation point is valid only in the session that gave
  // it.
  const { session } = client
  const parent = nodeIdOf(address || OBJECTS_FOLDER)
  if (!parent) throw new Error(`BadNodeIdInvalid: "${address}" is not a NodeId`)
  let result = await session.browse({
    nodeId: parent,
    browseDirection: BrowseDirection.Forward,
    referenceTypeId: 'HierarchicalReferences',
    includeSubtypes: true,
    resultMask: EVERY_RESULT_FIELD,
  })
  const references = referencesOf(result)
  while (result.continuationPoint?.length) {
    result = await session.browseNext(result.continuationPoint, false)
    references.push(...referencesOf(result))
  }
  const nodes = references.map(
    ({ browseName, displayName, nodeClass, nodeId }): BrowseNode => ({
      nodeId: nodeId.toString(),
      browseName: browseName.toString(),
      displayName: displayName.text || browseName.name || '',
      nodeClass: NodeClass[nodeClass] ?? String(nodeClass),
      hasChildren: nodeClass === NodeClass.Object,
    }),
  )
  await addTypes(
    client,
    nodes.filter(({ nodeClass }) => nodeClass === 'Variable'),
  )
  return nodes
}

function referencesOf({ references, statusCode }: BrowseResult) {
  if (statusCode.isBad()) throw new Error(`${statusCode.name}: ${statusCode.description}`)
  // A copy, as the caller appends the later pages to it.
  return [...(references ?? [])]
}

async function addTypes(client: OpcUaClient, variables: BrowseNode[]): Promise<void> {
  try {
    // Not `nodeAt`, which would renumber the namespaces: these ids already have the server's
    // present numbers.
    const nodeIds = variables.map(({ nodeId }) => nodeIdOf(nodeId)!)
    // Answers come in the order of the ids, so an index finds its variable.
    const types = await client.read(nodeIds, AttributeIds.DataType)
    for (const [index, { statusCode, value }] of types.entries()) {
      const dataType = statusCode.isBad() ? undefined : zelmoraTypeFromUa(value.value)
      if (dataType) variables[index]!.dataType = dataType
    }
  } catch {
    // The nodes can be chosen without a hint at their type.
  }
}
