/*
 * Runs patch operations over a list of two sections and compares the resulting list, including for
 * operations that must change nothing. Each row of the first table holds a name, the operations
 * and the expected sections. The second test adds through prototype paths and checks that a fresh
 * object has gained nothing.
 */
import { expect, it, vi } from 'vitest'
import { normaliseAgentState } from './agent-state'
import { applyStatePatch } from './state-patch'

const [a, b, x] = [{ key: 'a' }, { key: 'b' }, { key: 'x' }]

it.each([
  ['add before', [{ op: 'add', path: '/sections/0', value: x }], [x, a, b]],
  ['add at the end', [{ op: 'add', path: '/sections/-', value: x }], [a, b, x]],
  ['add past the end', [{ op: 'add', path: '/sections/3', value: x }], [a, b]],
  ['replace', [{ op: 'replace', path: '/sections/1', value: x }], [a, x]],
  ['replace past the end', [{ op: 'replace', path: '/sections/2', value: x }], [a, b]],
  ['replace the whole', [{ op: 'replace', path: '', value: { sections: [x] } }], [x]],
  ['remove', [{ op: 'remove', path: '/sections/0' }], [b]],
  ['remove by no index', [{ op: 'remove', path: '/sections/-' }], [a, b]],
  ['remove the list itself', [{ op: 'remove', path: '/sections' }], []],
  ['move', [{ op: 'move', from: '/sections/0', path: '/sections/1' }], [b, a]],
  ['move what is not there', [{ op: 'move', from: '/sections/7', path: '/sections/0' }], [a, b]],
  [
    'change a copy',
    [
      { op: 'copy', from: '/sections/0', path: '/sections/-' },
      { op: 'replace', path: '/sections/2/key', value: 'x' },
    ],
    [a, b, x],
  ],
  ['escaped names', [{ op: 'add', path: '/sections/1/mg~1dL~01', value: 1 }], [a, { ...b, 'mg/dL~1': 1 }]],
  ['after a malformed one', [null, { op: 'remove', path: '/sections/1' }], [a]],
])('%s', (_name, operations, sections) => {
  // The `null` operation throws when its `path` is read, and the patch loop logs that. The mock
  // keeps the expected error out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Cloned because the expected lists share `a` and `b`: a patch that wrote into them would change
  // both sides of the comparison.
  const state = normaliseAgentState({ sections: structuredClone([a, b]) })
  expect(applyStatePatch(state, operations).sections).toEqual(sections)
  expect(state.sections).toEqual([a, b])
})

it.each(['/__proto__/planted', '/constructor/prototype/planted'])(
  'does not pollute a prototype through %s',
  (path) => {
    applyStatePatch(normaliseAgentState(null), [{ op: 'add', path, value: true }])
    expect('planted' in {}).toBe(false)
  },
)
