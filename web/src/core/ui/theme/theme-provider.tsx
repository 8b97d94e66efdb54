import { createContext, use, useLayoutEffect, useMemo, useState, type ReactNode } from 'react'
import { normaliseHexColour, primaryPalette } from './palette'

export type ThemeName = 'doctor-light' | 'doctor-dark' | 'patient-light' | 'patient-dark' | 'client'

interface ThemeChoice {
  theme: ThemeName
  setTheme: (theme: ThemeName) => void
}

const ThemeContext = createContext<ThemeChoice>({ theme: 'doctor-light', setTheme: () => {} })

/** The theme of the nearest ThemeProvider. */
export const useTheme = () => use(ThemeContext)

interface ThemeProviderProps {
  children?: ReactNode
  defaultTheme?: ThemeName
  /** The element to theme, when it isn't the whole page. */
  node?: HTMLElement | null
  /** CSS properties that override the theme's. */
  customVariables?: Record<string, string>
  /** Six hexadecimal digits; the whole primary palette is made from it. Anything else is ignored. */
  primaryColor?: string
}

export function ThemeProvider({
  children,
  defaultTheme = 'doctor-light',
  node,
  customVariables,
  primaryColor,
}: ThemeProviderProps) {
  const [theme, setTheme] = useState<ThemeName>(defaultTheme)
  const colour = normaliseHexColour(primaryColor)
  // Serialised, so that a new object with the same properties doesn't re-run the effect.
  const properties = JSON.stringify({ ...(colour && primaryPalette(colour)), ...customVariables })

  useLayoutEffect(
    () =>
      applyTheme(node ?? document.documentElement, theme, JSON.parse(properties) as Record<string, string>),
    [theme, node, properties],
  )

  const choice = useMemo(() => ({ theme, setTheme }), [theme])
  return <ThemeContext value={choice}>{children}</ThemeContext>
}

/** Returns a function that restores the element's previous values. */
function applyTheme(element: HTMLElement, theme: ThemeName, properties: Record<string, string>) {
  element.dataset.theme = theme
  const before = Object.keys(properties).map((name) => [name, element.style.getPropertyValue(name)] as const)
  for (const [name, value] of Object.entries(properties)) element.style.setProperty(name, value)
  return () => {
    for (const [name, value] of before) {
      if (value) element.style.setProperty(name, value)
      else element.style.removeProperty(name)
    }
  }
}
