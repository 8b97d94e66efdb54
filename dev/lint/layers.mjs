// The lint rule that enforces the web application's layers. The table of layers is its option in .oxlintrc.json.
import { dirname, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'

/**
 * Two levels above dev/lint, worked out from this module's own location and not from the working
 * directory.
 */
const root = fileURLToPath(new URL('../..', import.meta.url))
/**
 * Each alias maps to a folder relative to the root, so "@/core/ui" becomes "web/src/core/ui".
 */
const aliases = {
  '@/': 'web/src/',
  '@common/': 'common/',
  '@bridge/': 'host/bridge/',
  '@services/': 'dev/services/',
}

/**
 * Uses forward slashes on Windows too, since the checks below compare paths as text.
 */
const fromRoot = (path) => relative(root, path).split(sep).join('/')
/**
 * The extension is optional because targetOf() strips it from import targets: both "a.test.ts" and
 * "a.testing" match.
 */
const isTest = (path) => /\.test(ing)?(\.tsx?)?$/.test(path)
/**
 * The added slash keeps a sibling with a longer name out: "web/src/core-extra" is not inside
 * "web/src/core".
 */
const isInside = (path, folder) => path === folder || path.startsWith(`${folder}/`)

/** The imported path relative to the project root, without its extension and "/index". Null for a package. */
function targetOf(file, source) {
  const alias = Object.keys(aliases).find((prefix) => source.startsWith(prefix))
  if (!alias && !source.startsWith('.')) return null
  // Relative sources are resolved from the importing file's folder. From
  // web/src/features/session/c.ts, "../note/index.ts" ends as "web/src/features/note", the same as
  // "@/features/note".
  const path = alias
    ? aliases[alias] + source.slice(alias.length)
    : fromRoot(resolve(root, dirname(file), source))
  return path
    .replace(/\?.*$/, '')
    .replace(/\.tsx?$/, '')
    .replace(/\/index$/, '')
}

/** The longest match wins, since one module can be nested in another's folder. */
function moduleOf(path, layers) {
  // The table lists the highest layer first, so the numbers are reversed: of three layers, index 0
  // becomes layer 2 and the last becomes layer 0.
  return layers
    .flatMap((modules, index) =>
      Object.entries(modules).map(([name, entries]) => ({
        name,
        entries,
        folder: `web/src/${name}`,
        layer: layers.length - 1 - index,
      })),
    )
    .filter(({ folder }) => isInside(path, folder))
    .sort((a, b) => b.folder.length - a.folder.length)[0]
}

/** Why `file` may not import `source`, or null if it may. */
function findViolation({ file, source, typeOnly, layers }) {
  // The checks run from the outermost folder inwards, and the first that applies decides. The
  // layer table is consulted only for imports between files under web/src, and main.tsx is exempt
  // as an importer.
  const target = targetOf(file, source)
  if (!target) return null
  if (file.startsWith('common/'))
    return isInside(target, 'common') ? null : 'common/ imports nothing of the project.'
  if (file.startsWith('host/')) return isInside(target, 'web') ? 'host/ imports nothing from web/.' : null
  if (!file.startsWith('web/')) return null
  if (isInside(target, 'host')) return typeOnly ? null : 'web/ imports only types from host/.'
  if (!file.startsWith('web/src/')) return null
  if (isInside(target, 'dev')) return isTest(file) ? null : 'Only tests import from dev/.'
  if (!target.startsWith('web/src/') || file === 'web/src/main.tsx') return null

  const from = moduleOf(file, layers)
  const to = moduleOf(target, layers)
  if (!from || !to) return `${from ? target : file} is in no module of the layer table in .oxlintrc.json.`
  if (from.name === to.name) return null
  // Equal layers are refused as well, so two modules of one layer can't import each other.
  if (to.layer >= from.layer)
    return `${from.name} (layer ${from.layer}) may not import ${to.name} (layer ${to.layer}). Move the thing down, or take it as a callback from app.`
  // What remains after the module's folder and its slash. It is empty when the import names the
  // module itself or its index; otherwise the table must list it, unless a test imports another
  // module's test helper.
  const entry = target.slice(to.folder.length + 1)
  if (entry === '' || to.entries.includes(entry) || (isTest(file) && isTest(target))) return null
  return `Import ${to.name} through its index.ts or a sub-entry that .oxlintrc.json lists, not "${entry}".`
}

const imports = {
  meta: { schema: false },
  create(context) {
    const file = fromRoot(context.filename)
    const check = (node) => {
      // Skips exports without a source, and dynamic imports whose path is computed and so has no
      // string value.
      if (typeof node.source?.value !== 'string') return
      // Import declarations carry importKind and export declarations exportKind. A dynamic import
      // has neither and counts as a value import.
      const typeOnly = (node.importKind ?? node.exportKind) === 'type'
      const message = findViolation({
        file,
        source: node.source.value,
        typeOnly,
        layers: context.options[0].layers,
      })
      if (message) context.report({ node: node.source, message })
    }
    return {
      ImportDeclaration: check,
      ImportExpression: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
    }
  },
}

export default { meta: { name: 'layers' }, rules: { imports } }
