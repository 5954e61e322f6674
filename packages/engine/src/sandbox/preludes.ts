/**
 * Code that runs inside every sandbox before the project's own. It keeps the built-ins that it uses, so that a script
 * which replaces them deceives only itself.
 */

/** Functions in the sandbox that `ValueBridge` uses to convert values. */
export const BRIDGE_JS = `(() => {
  'use strict'
  const text = String
  const ErrorType = Error
  const { parse, stringify } = JSON
  const Ref = WeakRef
  const deref = Function.prototype.call.bind(WeakRef.prototype.deref)
  const cycle = () => {
    const object = {}
    object.self = object
    return object
  }
  return {
    text,
    parse,
    stringify(value) {
      try {
        return stringify(value instanceof ErrorType ? { name: value.name, message: value.message } : value)
      } catch {
        return stringify(text(value))
      }
    },
    describe(thrown) {
      if (thrown === null || typeof thrown !== 'object') return text(thrown)
      try {
        const { name = 'Error', message = stringify(thrown) } = thrown
        return text(name) + ': ' + text(message)
      } catch {
        return 'Error'
      }
    },
    stackOf(thrown) {
      try {
        return text(thrown instanceof ErrorType ? thrown.stack : '')
      } catch {
        return ''
      }
    },
    messageOf(thrown) {
      try {
        return text(thrown instanceof ErrorType ? thrown.message : thrown)
      } catch {
        return 'error'
      }
    },
    // Frees objects that only refer to one another. The script engine looks for them only after enough new objects:
    // these are made until it has looked.
    collectGarbage() {
      const probe = new Ref(cycle())
      while (deref(probe)) cycle()
    },
  }
})()`

/** Makes each of the given globals read-only, with everything directly in it. */
export const LOCK_JS = `((keys) => {
  'use strict'
  for (const key of keys) {
    if (!Object.hasOwn(globalThis, key)) continue
    const value = Object.freeze(globalThis[key])
    Object.defineProperty(globalThis, key, { value, writable: false, configurable: false, enumerable: true })
  }
})`

/**
 * Notes rejections that nobody handles. For this, "then" is made to watch each promise that it returns. "await" goes
 * through "then" only for a promise whose constructor is not Promise itself, so those that "then" returns get a
 * stand-in as their constructor.
 */
export const ASYNC_JS = `(() => {
  'use strict'
  const uncurried = (method) => Function.prototype.call.bind(method)
  const { defineProperty, setPrototypeOf } = Object
  const { apply } = Reflect
  const { stringify } = JSON
  const { isArray } = Array
  const text = String
  const ErrorType = Error
  const standardThen = uncurried(Promise.prototype.then)
  const addTo = uncurried(WeakSet.prototype.add)
  const isIn = uncurried(WeakSet.prototype.has)
  const setIn = uncurried(WeakMap.prototype.set)
  const getFrom = uncurried(WeakMap.prototype.get)
  const hidden = (value) => ({ __proto__: null, value, writable: false, configurable: false, enumerable: false })

  // A loop can reject promises by the thousand; the first ones tell what is wrong.
  const MAX_FAILURES = 100
  const PromiseType = Promise
  const standIn = Object.freeze({ __proto__: null, [Symbol.species]: Promise })
  const handled = new WeakSet()
  const watched = new WeakSet()
  const databaseErrors = new WeakMap()
  let failures = []

  const reasonText = (reason) => {
    try {
      if (reason === null || typeof reason !== 'object') return text(reason)
      // A database error is named by its code alone, since its message may quote the server.
      const code = getFrom(databaseErrors, reason)
      if (code !== undefined) return 'DbError: ' + code
      const { name, message } = reason
      if (message === undefined) return text(reason)
      return name ? text(name) + ': ' + text(message) : text(message)
    } catch {
      return 'error'
    }
  }

  const stackOf = (reason) => {
    try {
      return reason instanceof ErrorType ? text(reason.stack) : ''
    } catch {
      return ''
    }
  }

  const watch = (promise, line) => {
    addTo(watched, promise)
    standardThen(promise, undefined, (reason) => {
      if (failures.length < MAX_FAILURES && !isIn(handled, promise)) {
        failures[failures.length] = { promise, text: reasonText(reason), stack: stackOf(reason), line }
      }
    })
    defineProperty(promise, 'constructor', hidden(standIn))
    return promise
  }

  const zmThen = function then(onFulfilled, onRejected) {
    addTo(handled, this)
    return watch(standardThen(this, onFulfilled, onRejected))
  }
  defineProperty(Promise.prototype, 'then', hidden(zmThen))

  const zmUnhandled = () => {
    const found = []
    for (let i = 0; i < failures.length; i++) {
      const { promise, text, stack, line } = failures[i]
      if (!isIn(handled, promise)) found[found.length] = { __proto__: null, text, stack, line }
    }
    failures = []
    return stringify(setPrototypeOf(found, null))
  }
  // Both are called with what a script drops, see "watchDropped".
  const zmDropped = (value, line) => {
    if (value instanceof PromiseType && !isIn(watched, value) && !isIn(handled, value)) watch(value, line)
    return value
  }
  const zmDropping = (callback, line) =>
    function (...values) {
      return zmDropped(apply(callback, this, values), line)
    }
  const zmKind = (value) => (value === null ? 0 : isArray(value) ? 1 : 2)
  const zmDbError = (code, message) => {
    const error = new ErrorType(code + ': ' + message)
    defineProperty(error, 'name', { __proto__: null, value: 'DbError', writable: true, configurable: true })
    error.code = code
    setIn(databaseErrors, error, code)
    return error
  }
  defineProperty(globalThis, '__zmUnhandled', hidden(zmUnhandled))
  defineProperty(globalThis, '__zmDropped', hidden(zmDropped))
  defineProperty(globalThis, '__zmDropping', hidden(zmDropping))
  defineProperty(globalThis, '__zmKind', hidden(zmKind))
  defineProperty(globalThis, '__zmDbError', hidden(zmDbError))
})()`

/**
 * Writes an argument of a database call as JSON text, in which a list stands for what JSON cannot say:
 * ["list", …], ["call", sql, params, maxRows, timeoutMs], ["number", text], ["undefined"], ["other", type].
 */
export const DATABASE_ARGUMENT_JS = `(() => {
  'use strict'
  const { stringify } = JSON
  const { isFinite } = Number
  const { setPrototypeOf } = Object
  const text = String
  const kindOf = __zmKind
  const MAX_LEVEL = 3
  const MAX_ELEMENTS = 1001
  // Lists without a prototype: a toJSON that the script has defined cannot change them.
  const tagged = (...parts) => setPrototypeOf(parts, null)

  const encode = (value, level) => {
    const type = typeof value
    if (type === 'string' || type === 'boolean') return value
    if (type === 'number') return isFinite(value) ? value : tagged('number', text(value))
    if (type === 'undefined') return tagged('undefined')
    if (type !== 'object') return tagged('other', type)
    const kind = kindOf(value)
    if (kind === 0) return null
    if (level >= MAX_LEVEL) return tagged('other', 'object')
    if (kind === 1) {
      const list = tagged('list')
      const length = value.length < MAX_ELEMENTS ? value.length : MAX_ELEMENTS
      for (let i = 0; i < length; i++) list[i + 1] = encode(value[i], level + 1)
      return list
    }
    return tagged(
      'call',
      encode(value.sql, level + 1),
      encode(value.params, level + 1),
      encode(value.maxRows, level + 1),
      encode(value.timeoutMs, level + 1),
    )
  }
  return (value) => stringify(encode(value, 0))
})()`

/** Builds the "ui" object over one host function, called with (operation, scope, screen id, element id, payload). */
export const UI_JS = `((ui) => {
  'use strict'
  const { entries, freeze } = Object
  const { isArray } = Array
  const text = String
  const isObject = (value) => value !== null && typeof value === 'object'

  const handleOn = (scope, screenId, elementId) => {
    const call = (operation, payload) => ui(operation, scope, screenId, elementId, payload)
    const change = (operation, payload) => {
      call(operation, payload)
      return handle
    }
    const keyText = (key) => (key === undefined ? undefined : text(key))
    const handle = freeze({
      set(key, value) {
        if (!isObject(key)) return change('set', [[text(key), value]])
        if (isArray(key)) throw new TypeError('ui: set() takes an object of key: value')
        return change('set', entries(key))
      },
      get: (key) => call('get', keyText(key)),
      reset: (key) => change('reset', keyText(key)),
      show: () => change('set', [['visible', true]]),
      hide: () => change('set', [['visible', false]]),
      enable: () => change('set', [['enabled', true]]),
      disable: () => change('set', [['enabled', false]]),
      blink: (on = true) => change('set', [['blink', on]]),
      move: (x, y) => change('set', [['x', x], ['y', y]]),
      resize: (w, h) => change('set', [['w', w], ['h', h]]),
      text: (value) => change('text', value),
      style(values) {
        if (!isObject(values) || isArray(values)) {
          throw new TypeError('ui: style() takes an object of key: value')
        }
        return change('style', entries(values))
      },
    })
    return handle
  }

  const layer = (scope) => ({
    element(screenId, elementId) {
      if (typeof screenId !== 'string' || typeof elementId !== 'string') {
        throw new TypeError('ui: element(screenId, elementId) takes two strings')
      }
      ui('element', scope, screenId, elementId)
      return handleOn(scope, screenId, elementId)
    },
    reset(screenId) {
      ui('resetAll', scope, screenId)
    },
  })
  return freeze({ ...layer('global'), session: freeze(layer('session')) })
})`

/** Freezes all that can be reached from the global object; answers how many objects that were. */
export const HARDEN_JS = `(() => {
  'use strict'
  const seen = new Set()
  const open = [globalThis]
  const visit = (value) => {
    if (value === null || (typeof value !== 'object' && typeof value !== 'function') || seen.has(value)) return
    seen.add(value)
    open.push(value)
  }
  seen.add(globalThis)
  while (open.length > 0) {
    const object = open.pop()
    for (const key of Reflect.ownKeys(object)) {
      let property
      try {
        property = Object.getOwnPropertyDescriptor(object, key)
      } catch {
        continue
      }
      if (!property) continue
      visit(property.value)
      visit(property.get)
      visit(property.set)
    }
    visit(Object.getPrototypeOf(object))
    try {
      Object.freeze(object)
    } catch {
      // Some built-ins cannot be frozen.
    }
  }
  return seen.size
})()`
