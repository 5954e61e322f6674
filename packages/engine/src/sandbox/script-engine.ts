import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { fileURLToPath } from 'node:url'
import variant from '@jitl/quickjs-ng-wasmfile-release-sync'
import { newQuickJSWASMModuleFromVariant, newVariant, type QuickJSWASMModule } from 'quickjs-emscripten-core'
import { LOOK_EVERY_EXPORT, type WatchfulEngine, watchfulEngine } from './watchful-engine.ts'

interface EngineMemory {
  readonly buffer: ArrayBuffer
  grow(pages: number): number
}

/** Node has this global, but its types are only in those for browsers. */
declare const WebAssembly: {
  compile(bytes: Uint8Array): Promise<WebAssembly.Module>
  instantiate(
    module: WebAssembly.Module,
    imports: object,
  ): Promise<{ exports: Record<string, { value: number }> }>
  Memory: new (size: { initial: number; maximum: number }) => EngineMemory
}

const MEBIBYTE = 1024 * 1024
const PAGE = 64 * 1024
const INITIAL_PAGES = 256
const MAXIMUM_PAGES = 32_768
/** An instance needs so much memory, in MiB, for its own data and stack. */
const OWN_MEMORY_MB = 5

/**
 * An instance of the script engine. Each sandbox has its own: a script that makes it overflow Node's stack damages the
 * whole instance, and all else that ran in it.
 */
export interface ScriptEngineInstance {
  library: QuickJSWASMModule
  /** Small limits have no effect below the 11 MiB that every instance starts with. */
  limitMemory(mebibytes: number): void
  /** Called now and then while a function of the engine runs; what it throws ends the function, and the instance. */
  onLongCall: (() => void) | undefined
  /** Sets how many loop turns and calls of a script lie between two looks at its time. Counts from the next look on. */
  setLookEvery(turns: number): void
}

let compiled: Promise<{ wasmModule: WebAssembly.Module; clock: WatchfulEngine['clock'] }> | undefined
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
    // The failure is not lost: whoever needs an instance makes one, and meets it again.
    .catch(() => {})
    .finally(() => {
      makingSpare = false
    })
}

async function makeInstance(): Promise<ScriptEngineInstance> {
  compiled ??= compileEngine()
  const { clock, wasmModule } = await compiled
  const { memory, limitMemory } = limitedMemory()
  let lookEvery = { value: 0 }
  const instance: Omit<ScriptEngineInstance, 'library'> = {
    limitMemory,
    onLongCall: undefined,
    setLookEvery(turns) {
      lookEvery.value = turns
    },
  }
  const library = await newQuickJSWASMModuleFromVariant(
    newVariant(variant, {
      // The library's type for a memory is that of browsers, which Node's types lack.
      wasmMemory: memory as never,
      emscriptenModule: {
        async instantiateWasm(imports, onSuccess) {
          const functions = imports[clock.module]!
          const readClock = functions[clock.name] as () => number
          functions[clock.name] = () => {
            instance.onLongCall?.()
            return readClock()
          }
          const { exports } = await WebAssembly.instantiate(wasmModule, imports)
          lookEvery = exports[LOOK_EVERY_EXPORT]!
          onSuccess({ exports })
          return exports
        },
      },
    }),
  )
  return Object.assign(instance, { library })
}

async function compileEngine() {
  const { clock, code } = watchfulEngine(await readFile(engineFile()))
  return { clock, wasmModule: await WebAssembly.compile(code) }
}

/**
 * A memory that can grow only up to a limit. The engine's own limit does not do, since it counts blocks and not their
 * sizes.
 */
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
