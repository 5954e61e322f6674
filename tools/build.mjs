// Builds the product into dist/.
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildProduct } from './build-product.mjs'

buildProduct(join(dirname(fileURLToPath(import.meta.url)), '..', 'dist'))
