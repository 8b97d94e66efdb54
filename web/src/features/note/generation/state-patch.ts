/** A lenient JSON Patch: an operation that doesn't apply is skipped, and the rest still run. */
import { normaliseAgentState, type AgentNoteState } from './agent-state'

interface Operation {
  op: string
  path?: string
  from?: string
  value?: unknown
}

type Container = unknown[] | Record<string, unknown>

/** A member of an object or an element of a list; it need not exist. */
interface Place {
  parent: Container
  key: string
}

/** An empty token list refers to the whole document. */
export function parseJsonPointer(pointer: string | undefined): string[] {
  if (!pointer?.startsWith('/')) return []
  // `~1` must be decoded before `~0`. `mg~1dL~01` becomes `mg/dL~01` and then `mg/dL~1`; the other
  // order would turn the final `~01` into a slash.
  return pointer
    .slice(1)
    .split('/')
    .map((token) => token.replaceAll('~1', '/').replaceAll('~0', '~'))
}

/** Does not mutate `state`. */
export function applyStatePatch(state: AgentNoteState, operations: unknown[]): AgentNoteState {
  let patched: unknown = structuredClone(state)
  for (const operation of operations as Operation[]) {
    try {
      // With no tokens, only a `replace` by an object or a list has an effect; it swaps the whole
      // document for the operations that follow.
      if (parseJsonPointer(operation.path).length > 0) apply(patched, operation)
      else if (operation.op === 'replace' && isContainer(operation.value)) patched = operation.value
    } catch (error) {
      console.error('AG-UI patch op failed', error)
    }
  }
  return normaliseAgentState(patched)
}

function apply(root: unknown, { op, path, from, value }: Operation): void {
  if (op === 'add') write(placeOf(root, path), value, 'insert')
  else if (op === 'replace') write(placeOf(root, path), value, 'replace')
  else if (op === 'remove') remove(placeOf(root, path))
  else if (op === 'move' || op === 'copy') {
    const source = placeOf(root, from)
    const found = source && member(source.parent, source.key)
    if (found === undefined) return
    // The source goes before the target is looked up, so the target index counts in the shortened
    // list: moving 0 to 1 in [a, b] leaves [b], then inserts at 1 for [b, a].
    if (op === 'move') remove(source)
    // Without the clone, a copy would share its object with the source, and a later change to one
    // would show in both.
    write(placeOf(root, path), structuredClone(found), 'insert')
  }
}

/**
 * Walks to the parent only, since the last token may name something new. A missing step yields
 * undefined from there on, which ends as null, and the writers skip a null place.
 */
function placeOf(root: unknown, pointer: string | undefined): Place | null {
  const tokens = parseJsonPointer(pointer)
  const key = tokens.pop()
  const parent = tokens.reduce(member, root)
  return key !== undefined && key !== '__proto__' && isContainer(parent) ? { parent, key } : null
}

/** Own properties only: an untrusted path must not reach a prototype. */
function member(parent: unknown, key: string): unknown {
  if (Array.isArray(parent)) return parent[indexOf(key)]
  return isContainer(parent) && Object.hasOwn(parent, key) ? Reflect.get(parent, key) : undefined
}

function write(place: Place | null, value: unknown, mode: 'insert' | 'replace'): void {
  if (!place) return
  const { parent, key } = place
  if (!Array.isArray(parent)) {
    parent[key] = value
    return
  }
  const index = key === '-' ? parent.length : indexOf(key)
  // Inserting may land on the length, which appends; replacing needs an existing element. In [a,
  // b], an insert at 2 appends and one at 3 does nothing.
  if (mode === 'insert' && index <= parent.length) parent.splice(index, 0, value)
  else if (index < parent.length) parent[index] = value
}

function remove(place: Place | null): void {
  if (!place) return
  const { parent, key } = place
  if (!Array.isArray(parent)) Reflect.deleteProperty(parent, key)
  else if (indexOf(key) < parent.length) parent.splice(indexOf(key), 1)
}

/**
 * NaN fails both `<` and `<=`, so a token such as `-` or `x` changes no element. An index of -1
 * would pass, and `splice` would then cut the last one.
 */
const indexOf = (token: string) => (/^\d+$/.test(token) ? Number(token) : NaN)
const isContainer = (value: unknown): value is Container => typeof value === 'object' && value !== null
