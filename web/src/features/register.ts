/** Makes the features known to the core, which knows none of them. Imported where the page starts. */
import { notesDue } from './recording/engine'
import { startSessionRuns } from './note'
import './records'
import './templates'
import './print'

notesDue.add(startSessionRuns)
