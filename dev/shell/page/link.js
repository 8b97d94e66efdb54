// Joins the page's own world and the preload's isolated world. The worlds share the DOM but no objects, so a call
// travels as a CustomEvent, whose detail Chromium clones between worlds, synchronously and with byte arrays intact.
//
// The files in this folder are sent to the page as text: they are plain scripts, and capture the globals they need
// up front, before a page can change them.
function link(out, back) {
  const { dispatchEvent, addEventListener, CustomEvent, Promise, Error, Map, Array, Object } = globalThis
  const { entries, fromEntries, getPrototypeOf, prototype } = Object
  const functions = new Map()
  const promises = new Map()
  let nextId = 1
  let answer

  const post = (message) => dispatchEvent.call(globalThis, new CustomEvent(out, { detail: message }))
  const isRecord = (v) =>
    v !== null && typeof v === 'object' && (getPrototypeOf(v) === prototype || getPrototypeOf(v) === null)
  const messageOf = (error) => String(error?.message ?? error)

  const pack = (v) => {
    if (typeof v === 'function') {
      const id = nextId++
      functions.set(id, v)
      return { fn: id }
    }
    if (v && typeof v.then === 'function') {
      const id = nextId++
      v.then(
        (result) => post({ settle: id, value: pack(result) }),
        (error) => post({ settle: id, error: messageOf(error) }),
      )
      return { promise: id }
    }
    if (Array.isArray(v)) return { list: v.map(pack) }
    if (isRecord(v)) return { record: entries(v).map(([key, x]) => [key, pack(x)]) }
    return { value: v }
  }
  const unpack = (p) => {
    if (p.fn) return (...args) => call(p.fn, args)
    if (p.promise) return new Promise((resolve, reject) => promises.set(p.promise, { resolve, reject }))
    if (p.list) return p.list.map(unpack)
    if (p.record) return fromEntries(p.record.map(([key, x]) => [key, unpack(x)]))
    return p.value
  }
  const call = (fn, args) => {
    answer = undefined
    post({ call: fn, args: args.map(pack) })
    const got = answer ?? { error: 'the other script context is gone' }
    if ('error' in got) throw new Error(got.error)
    return unpack(got.value)
  }

  addEventListener(back, ({ detail: m }) => {
    if (m.call !== undefined) {
      let got
      try {
        got = { value: pack(functions.get(m.call)(...m.args.map(unpack))) }
      } catch (error) {
        got = { error: messageOf(error) }
      }
      post({ answer: got })
    } else if (m.answer) {
      answer = m.answer
    } else {
      const waiting = promises.get(m.settle)
      promises.delete(m.settle)
      if ('error' in m) waiting?.reject(new Error(m.error))
      else waiting?.resolve(unpack(m.value))
    }
  })
  return { call, serve: (id, fn) => functions.set(id, fn) }
}
