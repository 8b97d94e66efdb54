export { IntegrationsSkeleton } from './integrations/integrations-skeleton'
export { SendPrescriptionGlobal } from './send-prescription-global'
