import { withAuthRetry } from '@/core/request'
import { useAppStore, type PrintLayoutElement } from '@/core/store'
import type { UserConfig } from '@/core/user-config'
import { withCacheBuster } from '@/features/print'
import { getSDK, scribeService } from '@/features/recording/engine'

/** Images are URLs, and the others are CSS lengths. */
export interface PrintLetterhead {
  headerImage?: string | undefined
  footerImage?: string | undefined
  headerWidth?: string | undefined
  footerWidth?: string | undefined
  headerHeight?: string | undefined
  footerHeight?: string | undefined
  headerTopMargin?: string | undefined
}

/** The letterhead of the print settings, else that of the doctor's profile. Never rejects; may be empty. */
export async function getPrintHeaderFooter(): Promise<PrintLetterhead> {
  const own = await fromUserConfig().catch((): PrintLetterhead => ({}))
  if (own.headerImage || own.footerImage || own.headerHeight || own.footerHeight) return own
  return fromDoctorProfile().catch(() => ({}))
}

async function fromUserConfig(): Promise<PrintLetterhead> {
  const response = await withAuthRetry(() => getSDK().sessions.getConfig(), 'get config for print')
  const { header, footer }: UserConfig = response.data ?? {}
  return {
    headerImage: imageOf(header),
    footerImage: imageOf(footer),
    headerWidth: inCentimetres(header, 'width'),
    footerWidth: inCentimetres(footer, 'width'),
    headerHeight: inCentimetres(header, 'height'),
    footerHeight: inCentimetres(footer, 'height'),
  }
}

const fresh = (url: string | null | undefined) => (url ? withCacheBuster(url) : undefined)
const imageOf = (element: PrintLayoutElement | null | undefined) =>
  element?.type === 'image' ? fresh(element.url) : undefined

function inCentimetres(element: PrintLayoutElement | null | undefined, side: 'width' | 'height') {
  return element ? `${element.unit === 'mm' ? element[side] / 10 : element[side]}cm` : undefined
}

async function fromDoctorProfile(): Promise<PrintLetterhead> {
  const doctor_oid = useAppStore.getState().loggedInUserDetails?.oid ?? ''
  const { data } = await withAuthRetry(
    () => scribeService.getDoctorHeaderFooter({ doctor_oid }),
    'get doctor header footer',
  )
  return {
    headerImage: fresh(data?.header_img),
    footerImage: fresh(data?.footer_img),
    headerHeight: data?.header_height || undefined,
    footerHeight: data?.footer_height || undefined,
    headerTopMargin: data?.header_top_margin || undefined,
  }
}

/** A length that is safe inside a stylesheet, or undefined. A bare number counts as pixels. */
export function cssLength(text: string | number | undefined): string | undefined {
  const [, number, unit = 'px'] = /^(\d+\.?\d*|\.\d+)\s*(cm|mm|px|in|pt|%)?$/i.exec(`${text}`.trim()) ?? []
  return number && `${Number(number)}${unit}`
}
