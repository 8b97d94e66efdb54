/*
 * Sets up a mounted editor for tests of the editor's blocks, with requests answered by the sample
 * medical database instead of a network. openNote renders the node views and returns helpers that
 * read the current document, place the caret and feed keys through the editor's own handlers.
 * Changes run inside React's act, so a test can look at the screen as soon as a helper resolves.
 * The end of the test unmounts the view and then destroys the editor.
 */
import { act, cleanup, render } from '@testing-library/react'
import { Editor, type JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { EditorContent } from '@tiptap/react'
import { onTestFinished } from 'vitest'
import { medicalDatabase } from '@services/medical-database/index.ts'
import type { ServiceRequest } from '@services/service.ts'
import { toResponse } from '@/core/http-message'
import { setTransport } from '@/core/request'
import { sectionToBlock, type SectionKind, type SectionPayload } from '@/features/note/sections'
import { moveCaretToNodeEnd } from '../editing/transactions'
import { slashCommand } from '../insert/slash-command'
import { buildNoteEditorExtensions } from '../schema/note-extensions'

/** Serves the stand-in catalogue. `before` may delay a response. */
export function serveCatalogue(before: (url: URL) => Promise<void> | void = () => {}): void {
  const { routes = [] } = medicalDatabase()
  setTransport({
    async request(address, init) {
      const url = new URL(address)
      // Waits before the route is even looked up, so a test can hold back one address and let
      // others overtake it.
      await before(url)
      // Parsed only when a route asks for it, because a request without a body would fail in
      // JSON.parse.
      const json = (): unknown => JSON.parse(init?.body as string)
      const request = { url, json, headers: { auth: 'token' } } as unknown as ServiceRequest
      // Only the path decides, not the query. A path that no route serves makes the request reject
      // instead of giving an empty answer.
      const { status = 200, body } = await routes.find(({ path }) => path === url.pathname)!.answer(request)
      return toResponse(status, body)
    },
  })
}

/**
 * The kind doubles as key and name, so two sections of the same kind in one note would share a
 * key.
 */
export const sectionOf = (kind: SectionKind, payload: SectionPayload): JSONContent =>
  sectionToBlock({
    key: kind,
    display_name: kind,
    kind,
    payload,
    order: 0,
    status: { state: 'ready', error: null },
    edited_by_user: false,
  })

/** A real editor with its node views, holding these top-level blocks. */
export async function openNote(...content: JSONContent[]) {
  serveCatalogue()
  const commands: string[] = []
  const editor = new Editor({
    extensions: [
      ...buildNoteEditorExtensions(),
      slashCommand.configure({ exec: (name) => commands.push(name) }),
    ],
    content: { type: 'doc', content: [...content, { type: 'paragraph' }] },
  })
  // The asynchronous act lets effects and settled promises run, so the node views are in place
  // when the caller goes on.
  await act(async () => void render(<EditorContent editor={editor} />))
  onTestFinished(() => {
    cleanup()
    editor.destroy()
  })

  function find(type: string) {
    const found: { node: Node; pos: number }[] = []
    editor.state.doc.descendants((node, pos) => {
      if (node.type.name === type) found.push({ node, pos })
    })
    return found
  }

  return {
    editor,
    /** What the slash menu has run. */
    commands,
    find,
    attrs: (type: string) => find(type).map(({ node }) => node.attrs),
    texts: (type: string) => find(type).map(({ node }) => node.textContent),
    caretIn: () => editor.state.selection.$from.parent.type.name,
    /** At the end of a node's text. A negative index counts from the last node of the type. */
    placeCaret: (type: string, index = 0) =>
      act(async () => {
        const { tr } = editor.state
        moveCaretToNodeEnd(tr, find(type).at(index)!.pos)
        editor.view.dispatch(tr)
        editor.view.focus()
      }),
    /** Types each text, and presses each key written as "{Enter}" or "{Shift-Tab}". */
    async keys(...inputs: string[]) {
      for (const input of inputs) {
        // "{Shift-Tab}" gives shift "Shift-" and key "Tab". Plain text does not match, which
        // leaves key undefined and sends the input down the text path.
        const [, shift, key] = /^\{(Shift-)?(\w+)\}$/.exec(input) ?? []
        const event = new KeyboardEvent('keydown', { key, shiftKey: !!shift })
        await act(async () => {
          const { view } = editor
          // someProp stops at the first handler that returns true. If none does, nothing happens:
          // the browser's default action for the key is not imitated.
          if (key) return void view.someProp('handleKeyDown', (handle) => handle(view, event))
          const { from, to } = view.state.selection
          const insert = () => view.state.tr.insertText(input)
          // The plugins may take the text first, and it is inserted as usual only if none does.
          // Each input arrives as one piece, so pass "1" and "4" separately to test what happens
          // between two keystrokes.
          if (!view.someProp('handleTextInput', (handle) => handle(view, from, to, input, insert)))
            view.dispatch(insert())
        })
      }
    },
  }
}
