/*
 * Holds the wording that the record views share: which label a record gets for its type and
 * source, and how the parts of a line are joined.
 */
import { Badge } from '@/core/ui'
import { SmartBadgeIcon, Tooltip } from '../kit'

/**
 * Drops empty and missing parts, so no stray dot appears: an empty date and "3 records" give just
 * "3 records".
 */
export const joinWithDots = (...parts: (string | false | undefined)[]): string =>
  parts.filter(Boolean).join(' · ')

const isNalvoPrescriptionType = (typeCode: string) => typeCode.toLowerCase() === 'nalvoprescription'

export interface RecordOrigin {
  typeCode: string
  source?: string | null | undefined
}

/**
 * Any source other than scribe, a missing one included, gets the second label.
 */
function recordSourceLabel({ typeCode, source }: RecordOrigin): string | undefined {
  if (!isNalvoPrescriptionType(typeCode)) return undefined
  return source?.toLowerCase() === 'scribe' ? 'NalvoScribe' : 'Nalvo EMR'
}

/**
 * The type is tested first, so a prescription is a Smart Record whatever isSmart says.
 */
export function smartRecordLabel(typeCode: string, isSmart: boolean): string | undefined {
  if (isNalvoPrescriptionType(typeCode)) return 'Smart Record'
  return isSmart ? 'Smart Report' : undefined
}

/** Says which of the maker's programs wrote a prescription. Nothing for other records. */
export function SourceChip(origin: RecordOrigin) {
  const label = recordSourceLabel(origin)
  return label && <Badge className="shrink-0">{label}</Badge>
}

export const SmartStar = ({ label }: { label: string }) => (
  <Tooltip content={label} focusable={false}>
    <SmartBadgeIcon aria-label={label} />
  </Tooltip>
)
