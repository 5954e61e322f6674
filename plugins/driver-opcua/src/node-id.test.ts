/*
 * Checks which node an address text is turned into, with `undefined` for the texts that are
 * refused.
 */
import { expect, test } from 'vitest'
import { nodeIdOf } from './node-id.ts'

// The refused numbers are each one past the range: 4294967296 is 2^32, and 65536 is 2^16.
test.each([
  ['i=85', 'ns=0;i=85'],
  [' ns=2;i=7 ', 'ns=2;i=7'],
  ['ns=2;s=PLC1|ns=3;i=44', 'ns=2;s=PLC1|ns=3;i=44'],
  ['s=ns=3;i=44', 'ns=0;s=ns=3;i=44'],
  ['ns=2;s=72962B91-FA75-4AE6-8D28-B404DC7DAF63', 'ns=2;s=72962B91-FA75-4AE6-8D28-B404DC7DAF63'],
  ['ns=2;g=72962b91-fa75-4ae6-8d28-b404dc7daf63', 'ns=2;g=72962B91-FA75-4AE6-8D28-B404DC7DAF63'],
  ['ns=2;b=AQI=', 'ns=2;b=AQI='],
  ['ns=2;i=4294967296', undefined],
  ['ns=65536;i=1', undefined],
  ['ns=2;g=1', undefined],
  ['Pump1', undefined],
])('"%s" means %s', (address, node) => expect(nodeIdOf(address)?.toString()).toBe(node))
