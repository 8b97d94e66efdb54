// How node attributes are stored in HTML, which is the form the clipboard carries.

import type { Attributes } from '@tiptap/core'
import { isRecord } from '@common/is-record.ts'
import { parseJson } from '@common/parse-json.ts'
import { cellText, type NodeAttrs } from '@/features/note/blocks'

interface Encoding {
  /** Leaves the HTML attribute out while the value is empty. */
  omitEmpty?: boolean
}

export const dataAttributeName = (key: string) => `data-${key.replaceAll('_', '-')}`

export function stringDataAttr(
  dataAttr: string,
  name: string,
  fallback: string | null = '',
  { omitEmpty }: Encoding = {},
): Attributes {
  return {
    [name]: {
      default: fallback,
      parseHTML: (element) => element.getAttribute(dataAttr) ?? fallback,
      renderHTML: (attrs: NodeAttrs) => {
        const text = cellText(attrs[name] ?? fallback)
        return omitEmpty && !text ? {} : { [dataAttr]: text }
      },
    },
  }
}

export function flagDataAttr(dataAttr: string, name: string, { omitEmpty }: Encoding = {}): Attributes {
  return {
    [name]: {
      default: false,
      parseHTML: (element) => element.getAttribute(dataAttr) === 'true',
      renderHTML: (attrs: NodeAttrs) =>
        omitEmpty && !attrs[name] ? {} : { [dataAttr]: String(Boolean(attrs[name])) },
    },
  }
}

/** A list when the fallback is one, else an object. A value of another shape reads as `unreadable`. */
export function jsonDataAttr(
  dataAttr: string,
  name: string,
  fallback: object | null,
  { omitEmpty, unreadable = fallback }: Encoding & { unreadable?: object | null } = {},
): Attributes {
  return {
    [name]: {
      default: fallback,
      parseHTML: (element) => {
        const text = element.getAttribute(dataAttr)
        if (!text) return fallback
        const value = parseJson(text)
        return hasShapeOf(fallback, value) ? value : unreadable
      },
      renderHTML: (attrs: NodeAttrs) => {
        const value = attrs[name] ?? fallback
        return omitEmpty && !Object.keys(value ?? {}).length ? {} : { [dataAttr]: JSON.stringify(value) }
      },
    },
  }
}

export const jsonArrayDataAttr = (name: string, dataAttr: string) =>
  jsonDataAttr(dataAttr, name, [], { omitEmpty: true })

/** The codes of a follow-up or an admission, which are kept but never shown. */
export const hiddenFieldsAttribute = jsonDataAttr(
  'data-hidden-fields',
  'hiddenFields',
  {},
  { omitEmpty: true },
)

export function hasShapeOf(fallback: object | null, value: unknown): boolean {
  return Array.isArray(fallback) ? Array.isArray(value) : isRecord(value)
}
