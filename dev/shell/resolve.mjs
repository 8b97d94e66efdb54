// Sends an import of 'electron' to the stand-in. Inside Electron this file is never loaded.
const standIn = new URL('./electron.ts', import.meta.url).href

export const resolve = (name, context, next) =>
  name === 'electron' || name === 'electron/main'
    ? { url: standIn, shortCircuit: true, format: 'module' }
    : next(name, context)
