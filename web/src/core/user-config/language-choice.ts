/*
 * Orders the languages and turns a selection into configuration fields.
 */
import type { NamedOption } from '@/core/store'

export const isAutoDetect = ({ id }: NamedOption) => id === 'auto_detect'

/**
 * Returns a sorted copy; the sort is stable, so the other languages keep their order.
 */
export const autoDetectFirst = (languages: readonly NamedOption[]) =>
  languages.toSorted((a, b) => Number(isAutoDetect(b)) - Number(isAutoDetect(a)))

/** Automatic detection excludes every other language. */
export function languageChoice(selection: NamedOption[]) {
  // Hindi plus automatic detection yields only the latter; an empty selection stays empty.
  const auto = selection.find(isAutoDetect)
  return { input_languages: auto ? [auto] : selection, auto_detect_language: auto !== undefined }
}
