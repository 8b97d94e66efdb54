import type { Editor } from '@tiptap/core'
import { listOrEmpty, type LineItemCategory, type SubLabel } from '@/features/note/blocks'

/** Loads that are running or have found something, by category and code, for the life of the page. */
const loads = new Map<string, Promise<SubLabel[]>>()

function cachedSubLabels({ key, loadSubLabels }: LineItemCategory, codeId: string): Promise<SubLabel[]> {
  const cacheKey = `${key}:${codeId}`
  const load = async () => {
    const subLabels = (await loadSubLabels?.(codeId).catch(() => undefined)) ?? []
    if (!subLabels.length) loads.delete(cacheKey)
    return subLabels
  }
  if (!loads.has(cacheKey)) loads.set(cacheKey, load())
  return loads.get(cacheKey)!
}

/** Adds the catalogue's sub-labels to every entry with this code that has none yet. */
export async function loadSubLabelsInto(
  editor: Editor,
  category: LineItemCategory,
  codeId: string,
): Promise<void> {
  if (!codeId || !category.loadSubLabels) return
  const subLabels = await cachedSubLabels(category, codeId)
  if (!subLabels.length || editor.isDestroyed) return
  const { tr, doc } = editor.state
  doc.descendants(({ type, attrs, isTextblock }, pos) => {
    if (type.name === 'lineItem' && attrs.codeId === codeId && !listOrEmpty(attrs.subLabelOptions).length)
      tr.setNodeAttribute(pos, 'subLabelOptions', subLabels)
    return type.name === 'lineItemList' ? attrs.categoryKey === category.key : !isTextblock
  })
  // A mere click can start this load, and must not count as an edit
  if (tr.docChanged) editor.view.dispatch(tr.setMeta('addToHistory', false).setMeta('preventUpdate', true))
}
