// npm run package: makes the installers of a release. See docs/PACKAGING.md.
import { prepare } from './prepare.mjs'

await prepare()
await import('./package/main.ts')
