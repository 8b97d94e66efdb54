export type ShortcutOs = 'mac' | 'windows' | 'other'

export function detectShortcutOs(): ShortcutOs {
  const platform = navigator.platform.toLowerCase()
  if (platform.includes('mac')) return 'mac'
  return platform.includes('win') ? 'windows' : 'other'
}

export const defaultShortcutFor = (os: ShortcutOs) => (os === 'windows' ? 'Alt + S' : 'Ctrl + S')

const combinations = (modifier: string, keys: string) => keys.split(' ').map((key) => `${modifier} + ${key}`)

const RESERVED_SHORTCUTS: Record<ShortcutOs, string[]> = {
  mac: [...combinations('Cmd', 'Space Tab Q W M H C V X Z A P F N O T'), 'Cmd + Shift + Z'],
  windows: [...combinations('Alt', 'Tab F4'), ...combinations('Ctrl', 'Escape C V X Z Y A P F N O T')],
  other: [],
}

const PUNCTUATION = new Map(
  Object.entries({
    Minus: '-',
    Equal: '=',
    BracketLeft: '[',
    BracketRight: ']',
    Backslash: '\\',
    Semicolon: ';',
    Quote: "'",
    Backquote: '`',
    Comma: ',',
    Period: '.',
    Slash: '/',
  }),
)

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>

function shortcutMainKey({ key, code, altKey }: KeyPress): string {
  // With Alt, macOS reports the character that the layout produces, such as "ß" for S. A Hindi layout always does, and
  // the system knows a shortcut by its Latin key only.
  if (altKey || key === 'Dead' || key === 'Unidentified' || /[^ -~]/.test(key))
    return PUNCTUATION.get(code) ?? code.replace(/^(Key|Digit)/, '')
  if (key === ' ') return 'Space'
  return key.length === 1 ? key.toUpperCase() : key
}

/** They pause the recording. */
const PAUSE_SHORTCUTS: Record<ShortcutOs, string> = { mac: 'Ctrl + P', windows: 'Alt + P', other: 'Ctrl + P' }

/** The shortcut takes the key from every program: with Shift, that would be a capital letter or a selection. */
const isTyping = (shortcut: string) => /^Shift \+ (?!F\d+$)/.test(shortcut)

function validateShortcut(shortcut: string, modifierCount: number, os: ShortcutOs): string | null {
  if (modifierCount !== 1) return 'Shortcut must be exactly two keys: one modifier and one main key.'
  const reserved = [...RESERVED_SHORTCUTS[os], PAUSE_SHORTCUTS[os]]
  return reserved.includes(shortcut) || isTyping(shortcut)
    ? 'This combination is reserved by the operating system and cannot be used.'
    : null
}

/** The shortcut for a key press, with its validation error if any. Null for a modifier on its own. */
export function captureShortcut(press: KeyPress, os: ShortcutOs) {
  if (['Control', 'Alt', 'Shift', 'Meta'].includes(press.key)) return null
  const held = { Ctrl: press.ctrlKey, Alt: press.altKey, Shift: press.shiftKey, Cmd: press.metaKey }
  const modifiers = Object.entries(held).flatMap(([name, isHeld]) => (isHeld ? [name] : []))
  const shortcut = [...modifiers, shortcutMainKey(press)].join(' + ')
  return { shortcut, error: validateShortcut(shortcut, modifiers.length, os) }
}
