export { createRowNodeType, createTableNodeType } from './nodes'
