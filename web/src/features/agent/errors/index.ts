export * from './api-error'
export * from './error-utils'
export * from './tirsa-error'
