/*
 * Starts the render watch before the scenes are imported, then hands its counter to their
 * measurements.
 */
import type { Bench } from './bench'
import { watchRenders } from './count-renders'

const bench: Bench = {
  title: 'The sidebar with 5,000 sessions and 500 appointments',
  async run() {
    const rendersDuring = watchRenders()
    return (await import('./sidebar-scenes')).measureSidebar(rendersDuring)
  },
}
export default bench
