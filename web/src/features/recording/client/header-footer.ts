/*
 * Picks a doctor's print template for a clinic and converts it into a letterhead with a value or
 * null in each field. The choice and the conversion are separate steps, so the defaults are simply
 * the conversion of an empty template. Images and their heights fall back to fixed values, the
 * remaining fields to null.
 */
import { settings } from '@/core/settings'

/** A doctor's letterhead. */
export interface DoctorHeaderFooter {
  _id: string | null
  clinic_id: string | null
  doctor_id: string | null
  type: string | null
  header_img: string | null
  header_height: string | null
  header_top_margin: string | null
  footer_img: string | null
  footer_height: string | null
  margin_left: string | null
  margin_right: string | null
  page_size: string | null
  show_nalvo_logo: boolean | null
  show_name_in_signature: boolean | null
  show_not_valid_for_medical_legal_purpose_message: boolean | null
  show_page_number: boolean | null
  show_prescription_id: boolean | null
  show_signature: boolean | null
}

/**
 * The profile names two ids differently, `clinicId` and `docid`; headerFooterOf maps them to the
 * letterhead's own names.
 */
type PrintTemplate = Partial<Omit<DoctorHeaderFooter, 'clinic_id' | 'doctor_id'>> & {
  clinicId?: string
  docid?: string
}

export interface DoctorProfile {
  profile?: { professional?: { templates_v2?: PrintTemplate[]; default_clinic?: string } }
}

export const defaultHeaderFooter = () => headerFooterOf({})

/**
 * The print template of the requested clinic, falling back to the doctor's default clinic, then the defaults.
 */
export function chooseHeaderFooter(
  { profile }: DoctorProfile,
  clinicId: string | undefined,
): DoctorHeaderFooter {
  // A profile without professional data yields no templates and no default clinic, which leads to
  // the default letterhead.
  const { templates_v2, default_clinic } = profile?.professional ?? {}
  const prints = (templates_v2 ?? []).filter((template) => template.type === 'PRINT')
  // Without the check on `id`, an undefined clinic would match a template that has no clinic id.
  const templateOfClinic = (id: string | undefined) =>
    id ? prints.find((print) => print.clinicId === id) : undefined
  return headerFooterOf(templateOfClinic(clinicId) ?? templateOfClinic(default_clinic) ?? {})
}

/**
 * Strings use `||`, so an empty one counts as missing, while flags use `??`, so an explicit false
 * survives. A height applies only together with the template's own image: a header height of "5cm"
 * without a header image still gives "3cm", the height for the default image.
 */
function headerFooterOf(print: PrintTemplate): DoctorHeaderFooter {
  return {
    _id: print._id || null,
    clinic_id: print.clinicId || null,
    doctor_id: print.docid || null,
    type: print.type || null,
    header_img: print.header_img || settings.print.headerImage,
    header_height: (print.header_img && print.header_height) || '3cm',
    header_top_margin: print.header_top_margin || null,
    footer_img: print.footer_img || settings.print.footerImage,
    footer_height: (print.footer_img && print.footer_height) || '3.5cm',
    margin_left: print.margin_left || null,
    margin_right: print.margin_right || null,
    page_size: print.page_size || null,
    show_nalvo_logo: print.show_nalvo_logo ?? null,
    show_name_in_signature: print.show_name_in_signature ?? null,
    show_not_valid_for_medical_legal_purpose_message:
      print.show_not_valid_for_medical_legal_purpose_message ?? null,
    show_page_number: print.show_page_number ?? null,
    show_prescription_id: print.show_prescription_id ?? null,
    show_signature: print.show_signature ?? null,
  }
}
