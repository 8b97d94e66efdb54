/*
 * Turns a line item's loosely typed attributes into a coding with every field filled in.
 */
import type { NodeAttrs } from '../tables/column-model'
import { cellText, listOrEmpty } from '../values'
import type { SubLabel } from './sub-labels'

export interface LineItemCoding {
  codeId: string
  /** The name that the code was chosen for. */
  codedName: string
  code: object | null
  subLabelOptions: readonly SubLabel[]
}

export const emptyLineItemCoding: Readonly<LineItemCoding> = {
  codeId: '',
  codedName: '',
  code: null,
  subLabelOptions: [],
}

export function normaliseLineItemCoding(attrs: NodeAttrs): LineItemCoding {
  // A null code passes the typeof test and stays null, while text, a number or undefined becomes
  // null. The entries of subLabelOptions are cast, not checked.
  return {
    codeId: cellText(attrs.codeId),
    codedName: cellText(attrs.codedName),
    code: typeof attrs.code === 'object' ? attrs.code : null,
    subLabelOptions: listOrEmpty(attrs.subLabelOptions) as SubLabel[],
  }
}
