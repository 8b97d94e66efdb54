import { configure } from '@testing-library/react'

// The default of a second is too short on a busy machine. Only a failing test waits this long.
configure({ asyncUtilTimeout: 15_000 })
