// Resolves 'electron' to the stand-in. Inside Electron this file is never loaded.
const standIn = new URL('./electron.ts', import.meta.url).href

const whatsApp = process.env.SHELL_WHATSAPP ? new URL('./whatsapp.ts', import.meta.url).href : null

export function resolve(name, context, next) {
  if (name === 'electron' || name === 'electron/main')
    return { url: standIn, shortCircuit: true, format: 'module' }
  if (name === 'baileys' && whatsApp && context.parentURL !== whatsApp) return next(whatsApp, context)
  return next(name, context)
}
