import { expect, test } from 'vitest'
import { pageFiles } from '../../page-files'
import { pageRoutes } from './pages'

test('every page has a file, so that it can be reloaded', () => {
  expect(pageFiles).toEqual(expect.arrayContaining(pageRoutes.map(({ path }) => path.slice(1))))
})
