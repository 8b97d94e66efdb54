/*
 * Checks that `pageFiles` lists each page path without its leading slash, '/template/edit' as
 * 'template/edit'; further entries are allowed.
 */
import { expect, test } from 'vitest'
import { pageFiles } from '../../page-files'
import { pagePaths } from './pages'

test('every page has a file, so that it can be reloaded', () => {
  expect(pageFiles).toEqual(expect.arrayContaining(pagePaths.map((path) => path.slice(1))))
})
