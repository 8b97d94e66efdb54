/*
 * Checks the palette functions directly and the provider through a rendered element. The provider
 * test runs as one sequence on a single node, so each expectation depends on the render before it.
 */
import { render } from '@testing-library/react'
import { expect, test } from 'vitest'
import { normaliseHexColour, primaryPalette } from './palette'
import { ThemeProvider } from './theme-provider'

test('accepts only six hex digits, with or without "#"', () => {
  expect(['#ABCDEF', 'abcdef', ' abcdef ', '#abcde', '#abcdef0', undefined].map(normaliseHexColour)).toEqual([
    '#abcdef',
    '#abcdef',
    '#abcdef',
    null,
    null,
    null,
  ])
})

// The base differs from the input by one in blue because the hue is rounded to whole degrees.
test('derives the shades from one colour', () => {
  expect(primaryPalette('#b32c90')).toMatchObject({
    '--color-primary-500': '#b32c8f',
    '--color-primary': '#b32c8f',
    '--color-primary-foreground': '#ffffff',
  })
  expect(primaryPalette('#ffff00')['--color-foreground-on-primary']).toBe('#0d1f24')
  // White tests the clamp: lighter shades stay white, while 600 has a lightness of 0.95, so 242 or
  // "f2" per channel.
  const white = primaryPalette('#ffffff')
  expect([white['--color-primary-100'], white['--color-primary-500'], white['--color-primary-600']]).toEqual([
    '#ffffff',
    '#ffffff',
    '#f2f2f2',
  ])
})

test('removing a theme restores its element', () => {
  const node = document.createElement('div')
  node.style.setProperty('--color-primary', 'red')
  const { rerender, unmount } = render(<ThemeProvider node={node} primaryColor="#0b6b72" />)
  expect(node.dataset.theme).toBe('doctor-light')
  expect(node.style.getPropertyValue('--color-primary')).toBe('#0b6b72')
  // The first palette is undone before the second is applied. Otherwise unmounting would bring
  // back "#0b6b72" instead of "red".
  rerender(
    <ThemeProvider node={node} primaryColor="#0b6b72" customVariables={{ '--color-primary': 'blue' }} />,
  )
  expect(node.style.getPropertyValue('--color-primary')).toBe('blue')
  unmount()
  expect(node.style.getPropertyValue('--color-primary')).toBe('red')
  // This property had no value before, so it is removed rather than reset.
  expect(node.style.getPropertyValue('--color-primary-500')).toBe('')
})
