import type { Editor, EditorEvents } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import { userEdit } from '../editing/transactions'
import { scrollToUndone, undoByKey } from '../editing/undo-keys'
import { runCommand, type ExecCommand } from './commands'

const START_UP_MS = 50
const RECENT_POINTER_MS = 100

/** Menus and lists that belong to an editor but are rendered in the document body. */
const POPUPS = '[data-editor-popup], [data-option-list]'

/** The editor that the doctor changed last. */
let lastEdited: Editor | undefined

/** Whether the doctor has neither typed in a field nor moved to one since that change. */
let isLatestAction = false
const endLatestAction = () => (isLatestAction = false)

/** Unlike `isInTextField`, false for a button in a note, where the undo keys reach no text. */
const isTextField = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'))

interface ActivityListener {
  /** From now on the editor keeps a focus that it is given. */
  onStartedUp(): void
  onChange(): void
  onBlur(): void
  onFocusChange(focused: boolean): void
}

/** Distinguishes the doctor's edits from programmatic ones, and detects when the doctor leaves the editor. */
export class EditorActivity {
  private editor: Editor | null = null
  private container: HTMLElement | null = null
  private listener: ActivityListener | null = null
  private isFocused = false
  private isStartingUp = true
  private isBlurSuppressed = false
  private isRunningCommand = false
  private lastPointerAt = -Infinity
  private leaveCheck: ReturnType<typeof setTimeout> | undefined

  /** `wrapper` holds the toolbar and the `container` of the editable area. Returns the function that disconnects. */
  connect(
    editor: Editor,
    wrapper: HTMLElement,
    container: HTMLElement,
    listener: ActivityListener,
  ): () => void {
    Object.assign(this, { editor, container, listener })
    const connection = new AbortController()
    const options = { capture: true, signal: connection.signal }

    const startUp = setTimeout(() => {
      if (this.isStartingUp) this.dropFocus()
      this.isStartingUp = false
      listener.onStartedUp()
    }, START_UP_MS)
    for (const type of ['pointerdown', 'keydown', 'beforeinput'])
      wrapper.addEventListener(type, this.endStartUp, options)
    container.addEventListener('focusout', () => this.isBlurSuppressed || this.checkLeaving(), options)
    container.addEventListener('beforeinput', this.refuseUndoFromElsewhere, options)
    container.addEventListener('mousedown', this.focusEndFromBelow, options)
    container.addEventListener('mousedown', this.restoreCaret, { signal: connection.signal })
    container.addEventListener('click', this.leaveTextElsewhere, options)
    // A press on a non-focusable element, or outside an open menu, also leaves the editor. Closing a message doesn't
    const onPress = ({ target }: Event) => {
      const isOutside =
        target instanceof Element &&
        !wrapper.contains(target) &&
        !target.closest(`${POPUPS}, [data-close-button]`)
      if (isOutside && this.isFocused) this.blur()
    }
    document.addEventListener('mousedown', onPress, options)
    document.addEventListener('keydown', this.undoFromPage, { signal: connection.signal })
    for (const type of ['focusin', 'input']) document.addEventListener(type, endLatestAction, options)
    editor.on('focus', this.onFocus).on('blur', this.onEditorBlur)
    // Stays until the editor is destroyed: a cell commits its text while it unmounts
    editor.off('update', this.onUpdate).on('update', this.onUpdate)

    return () => {
      connection.abort()
      clearTimeout(startUp)
      clearTimeout(this.leaveCheck)
      editor.off('focus', this.onFocus).off('blur', this.onEditorBlur)
      this.container = null
    }
  }

  exec: ExecCommand = (command, payload) => {
    if (!this.editor) return
    if (command === '__suppressBlur' || command === '__unsuppressBlur') {
      this.isBlurSuppressed = command === '__suppressBlur'
      return
    }
    // The focus that a command asks for arrives a frame after its change
    this.isRunningCommand = true
    try {
      runCommand(this.editor, command, payload)
    } finally {
      this.isRunningCommand = false
    }
  }

  /** Changes that follow at once count as the doctor's, whatever has the focus. */
  notePointer = (): void => {
    this.lastPointerAt = performance.now()
  }

  suppressBlurDuringPress = (): void => {
    this.isBlurSuppressed = true
    const press = new AbortController()
    const end = ({ type, target }: Event) => {
      if (type === 'blur' && target instanceof Element) return
      this.isBlurSuppressed = false
      press.abort()
    }
    for (const type of ['pointerup', 'pointercancel', 'blur']) {
      window.addEventListener(type, end, { capture: true, signal: press.signal })
    }
  }

  blur(): void {
    this.isBlurSuppressed = false
    this.dropFocus()
    if (this.isFocused) this.onEditorBlur()
  }

  /** Not Tiptap's blur command, which also clears the caret of whatever field the doctor is typing in. */
  private dropFocus(): void {
    const { activeElement } = document
    if (activeElement instanceof HTMLElement && this.container?.contains(activeElement)) activeElement.blur()
  }

  /** Clicking the blank space under a short note also starts typing. */
  private focusEndFromBelow = (event: MouseEvent): void => {
    const { editor, container } = this
    if (
      !editor?.isEditable ||
      event.target !== container ||
      event.clientY < editor.view.dom.getBoundingClientRect().bottom
    )
      return
    event.preventDefault()
    editor.commands.setTextSelection(editor.state.doc.content.size)
    editor.view.focus()
  }

  /**
   * ProseMirror handles a press itself, and sets no caret if its own selection is already there. When the page has
   * lost its selection meanwhile, the note would have the focus but ignore every key.
   */
  private restoreCaret = (): void => {
    const view = this.editor?.view
    if (view?.hasFocus() && !window.getSelection()?.rangeCount) view.focus()
  }

  /**
   * A click on something that is no text leaves the caret in a text elsewhere, or moves it there. What is typed next was
   * not meant for that text.
   */
  private leaveTextElsewhere = ({ target, detail }: MouseEvent): void => {
    if (!(target instanceof Element)) return
    // Enter on the button also clicks it, without a `detail`, and keeps the focus there
    if (detail && target.closest('.block-remove')) this.dropFocus()
    if (target.closest('button, input, textarea')) return
    // The text of a suggestion can be copied, but the keys would reach the note's earlier caret
    if (target.closest('.ask-ai-card')) this.dropFocus()
    const block = target.closest('[data-node-view-wrapper]')
    // ProseMirror moves the caret to the nearest text after the press
    setTimeout(() => {
      const selection = window.getSelection()
      const field = document.activeElement?.closest('input, textarea')
      const caret = field ?? (selection?.isCollapsed ? selection.anchorNode : null)
      if (block?.isConnected && caret && !block.contains(caret)) this.dropFocus()
    })
  }

  /** Until the doctor uses another text field, the undo keys go to the last change, wherever the focus is. */
  private undoFromPage = (event: KeyboardEvent): void => {
    const { editor, container } = this
    const isElsewhere = isTextField(event.target) && !isLatestAction
    if (!editor?.isEditable || editor !== lastEdited || isElsewhere) return
    // A dialog hides the rest of the page from the keyboard
    if (container?.checkVisibility() && !container.closest('[aria-hidden="true"]')) undoByKey(editor, event)
  }

  /** For an empty text field or a tab, Chromium undoes the last typing anywhere on the page, even in a hidden note. */
  private refuseUndoFromElsewhere = (event: InputEvent): void => {
    if (!event.inputType.startsWith('history')) return
    const isElsewhere = isTextField(document.activeElement) && !this.holdsFocus()
    if (!isElsewhere && this.container?.checkVisibility()) return
    event.preventDefault()
    event.stopPropagation()
  }

  private endStartUp = (): void => {
    if (!this.isStartingUp) return
    this.isStartingUp = false
    if (this.editor?.isFocused) this.onFocus()
  }

  private onFocus = (): void => {
    if (this.isStartingUp || !this.editor?.isEditable) return
    this.isFocused = true
    this.listener?.onFocusChange(true)
  }

  private onEditorBlur = (): void => {
    if (this.isBlurSuppressed || this.isStartingUp) return
    this.isFocused = false
    this.listener?.onFocusChange(false)
    this.listener?.onBlur()
  }

  private onUpdate = ({ editor, transaction }: EditorEvents['update']): void => {
    if (!editor.isEditable) return
    const hasFocus = this.isFocused || this.holdsFocus()
    const isByDoctor =
      hasFocus || this.isRunningCommand || performance.now() - this.lastPointerAt < RECENT_POINTER_MS
    // An undo may come while the focus is outside the note
    const isUndo = isHistoryTransaction(transaction)
    const isMarked = transaction.getMeta(userEdit) === true || isUndo
    // Plugins tidy the document after a mere click, which is not an edit
    if (!isMarked && !(transaction.docChanged && isByDoctor)) return
    lastEdited = editor
    isLatestAction = true
    this.listener?.onChange()
    if (isUndo) scrollToUndone(editor, transaction)
    // No blur will follow an edit that was made without the focus
    if (!this.isFocused && this.container) this.checkLeaving()
  }

  private holdsFocus = () => this.container?.contains(document.activeElement) ?? false

  /** Waits a tick, so that focus moving between the editor and its own fields does not count as leaving. */
  private checkLeaving(): void {
    clearTimeout(this.leaveCheck)
    this.leaveCheck = setTimeout(() => {
      const isInside = this.holdsFocus() || document.activeElement?.closest(POPUPS)
      if (!this.isFocused && !(isInside && document.hasFocus())) this.listener?.onBlur()
    })
  }
}
