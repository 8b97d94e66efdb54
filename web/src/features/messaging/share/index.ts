export { useWhatsAppShare } from './use-whatsapp-share'
