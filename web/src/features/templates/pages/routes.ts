/*
 * Addresses of the template pages, kept together so that links and navigation agree on them.
 */
import type { TemplateTab } from '@/core/enums'

export const TEMPLATES_ROUTE = '/template'
export const CREATE_ROUTE = '/template/create?type=raw-template'
export const EDIT_ROUTE = '/template/edit?type=raw-template'
export const templatesRoute = (tab: TemplateTab) => `${TEMPLATES_ROUTE}?tab=${tab}`
