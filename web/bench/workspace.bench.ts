/*
 * Turns the render watch on before the workspace scenes load, then passes it to their
 * measurements.
 */
import type { Bench } from './bench'
import { watchRenders } from './count-renders'

const bench: Bench = {
  title: 'The session workspace, and printing from it',
  async run() {
    const rendersDuring = watchRenders()
    return (await import('./workspace-scenes')).measureWorkspace(rendersDuring)
  },
}
export default bench
