/** Makes the features known to the core, which knows none of them. Imported where the page starts. */
import './recording/engine'
import './records'
import './templates'
import './print'
