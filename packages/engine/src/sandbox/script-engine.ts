import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { fileURLToPath } from 'node:url'
import variant from '@jitl/quickjs-ng-wasmfile-release-sync'
import { newQuickJSWASMModuleFromVariant, newVariant, type QuickJSWASMModule } from 'quickjs-emscripten-core'

interface EngineMemory {
  readonly buffer: ArrayBuffer
  grow(pages: number): number
}

/** Node has it, but its type package leaves it to the browser's. */
declare const WebAssembly: {
  compile(bytes: Uint8Array): Promise<WebAssembly.Module>
  Memory: new (size: { initial: number; maximum: number }) => EngineMemory
}

const MEBIBYTE = 1024 * 1024
const PAGE = 64 * 1024
const INITIAL_PAGES = 256
const MAXIMUM_PAGES = 32_768
/** What an instance takes for itself, in MiB: its data and its stack. */
const OWN_MEMORY_MB = 5

/**
 * An instance of the script engine. Each sandbox has its own: when a script makes one overflow Node's stack, it is
 * damaged, and whatever else ran in it would be too.
 */
export interface ScriptEngineInstance {
  library: QuickJSWASMModule
  /** Small limits have no effect below the 11 MiB that every instance starts with. */
  limitMemory(mebibytes: number): void
}

let compiled: Promise<WebAssembly.Module> | undefined
let spare: ScriptEngineInstance | undefined
let makingSpare = false

/** Makes an instance; the engine is loaded and compiled at the first call. */
export async function newScriptEngineInstance(): Promise<ScriptEngineInstance> {
  makeSpare()
  return makeInstance()
}

/** The instance kept ready to replace a damaged one at once; absent for the few milliseconds until there is a new one. */
export function takeSpareInstance(): ScriptEngineInstance | undefined {
  const taken = spare
  spare = undefined
  makeSpare()
  return taken
}

function makeSpare(): void {
  if (spare || makingSpare) return
  makingSpare = true
  makeInstance()
    .then((instance) => {
      spare = instance
    })
    // Whoever needs an instance asks again, and then gets the failure.
    .catch(() => {})
    .finally(() => {
      makingSpare = false
    })
}

async function makeInstance(): Promise<ScriptEngineInstance> {
  compiled ??= readFile(engineFile()).then((code) => WebAssembly.compile(watchful(code)))
  const wasmModule = await compiled
  const { memory, limitMemory } = limitedMemory()
  // The type that it asks for differs between Node's and the browser's libraries.
  const library = await newQuickJSWASMModuleFromVariant(
    newVariant(variant, { wasmModule, wasmMemory: memory as never }),
  )
  return { library, limitMemory }
}

/**
 * The engine looks at the clock after 10,000 loop turns and calls, which take seconds when each call sorts or copies a
 * list. Here it looks after 20: the constant is replaced wherever the code stores it.
 */
function watchful(code: Uint8Array): Uint8Array {
  const bytes = Buffer.from(code)
  const storeTenThousand = Buffer.from([0x41, 0x90, 0xce, 0x00, 0x36])
  const storeTwenty = Buffer.from([0x41, 0x94, 0x80, 0x00, 0x36])
  for (let at = bytes.indexOf(storeTenThousand); at >= 0; at = bytes.indexOf(storeTenThousand, at)) {
    bytes.set(storeTwenty, at)
  }
  return bytes
}

/** The engine's own limit counts blocks, not their sizes, so the ceiling is set where the memory grows. */
function limitedMemory() {
  const memory = new WebAssembly.Memory({ initial: INITIAL_PAGES, maximum: MAXIMUM_PAGES })
  const grow = memory.grow.bind(memory)
  let ceiling = MAXIMUM_PAGES * PAGE
  memory.grow = (pages) => {
    if (memory.buffer.byteLength + pages * PAGE > ceiling) throw new RangeError('out of memory')
    return grow(pages)
  }
  const limitMemory = (mebibytes: number) => {
    ceiling = (mebibytes + OWN_MEMORY_MB) * MEBIBYTE
  }
  return { memory, limitMemory }
}

/** In the built product the file lies beside the engine's script; from source it is in its package. */
function engineFile(): string {
  const beside = fileURLToPath(new URL('./emscripten-module.wasm', import.meta.url))
  if (existsSync(beside)) return beside
  return createRequire(import.meta.url).resolve('@jitl/quickjs-ng-wasmfile-release-sync/wasm')
}
