import type { Editor, Extensions, JSONContent } from '@tiptap/core'
import { EditorContent, useEditor } from '@tiptap/react'
import { useEffect } from 'react'
import { Markdown } from 'tiptap-markdown'
import { buildDefaultEditorExtensions } from '../schema/standard-extensions'
import './editor.css'

export interface TiptapWysiwygEditorProps {
  initialJSON?: JSONContent
  customExtensions?: Extensions
  editable?: boolean
  onChange: () => void
  onEditorReady?: (editor: Editor) => void
}

export function TiptapWysiwygEditor({
  initialJSON,
  customExtensions,
  editable = true,
  onChange,
  onEditorReady,
}: TiptapWysiwygEditorProps) {
  const editor = useEditor({
    immediatelyRender: false,
    extensions: [...(customExtensions ?? buildDefaultEditorExtensions()), Markdown],
    content: initialJSON,
    editable,
    editorProps: { attributes: { class: 'scribe-editor' } },
    onUpdate: onChange,
  })
  useEffect(() => {
    if (editor) onEditorReady?.(editor)
  }, [editor, onEditorReady])
  useEffect(() => editor?.setEditable(editable), [editor, editable])
  return <EditorContent editor={editor} className="wysiwyg-wrapper" />
}
