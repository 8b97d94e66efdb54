import DOMPurify from 'dompurify'
import EasyMDE from 'easymde'
import 'easymde/dist/easymde.min.css'
import {
  Bold,
  Eye,
  Heading,
  Italic,
  List,
  ListOrdered,
  Quote,
  Redo2,
  Undo2,
  type LucideIcon,
} from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Button, cn } from '@/core/ui'
import './markdown.css'

type Tool = [label: string, Icon: LucideIcon, run: (editor: EasyMDE) => void]

const TOOL_GROUPS: Tool[][] = [
  [
    ['Bold', Bold, EasyMDE.toggleBold],
    ['Italic', Italic, EasyMDE.toggleItalic],
    ['Heading', Heading, EasyMDE.toggleHeadingSmaller],
  ],
  [
    ['Quote', Quote, EasyMDE.toggleBlockquote],
    ['Bulleted list', List, EasyMDE.toggleUnorderedList],
    ['Numbered list', ListOrdered, EasyMDE.toggleOrderedList],
  ],
  [['Preview', Eye, EasyMDE.togglePreview]],
  [
    ['Undo', Undo2, EasyMDE.undo],
    ['Redo', Redo2, EasyMDE.redo],
  ],
]

/**
 * Instructions can come from an uploaded file: the preview runs no script and loads nothing. Links become plain text,
 * since following one would leave the page and lose the template.
 */
const sanitize = (html: string) =>
  DOMPurify.sanitize(html, {
    ALLOWED_TAGS:
      'h1 h2 h3 h4 h5 h6 p br hr strong b em i del ul ol li blockquote pre code table thead tbody tr th td'.split(
        ' ',
      ),
    ALLOWED_ATTR: ['start', 'align'],
  })

interface MarkdownEditorProps {
  label: string
  placeholder: string
  /** Read once: from then on the editor holds the text. */
  initialValue: string
  onChange: (markdown: string) => void
}

export function MarkdownEditor({ label, placeholder, initialValue, onChange }: MarkdownEditorProps) {
  const textarea = useRef<HTMLTextAreaElement>(null)
  const editor = useRef<EasyMDE | null>(null)
  const [isPreviewing, setIsPreviewing] = useState(false)
  const reportChange = useEffectEvent(onChange)
  const firstValue = useEffectEvent(() => initialValue)

  useEffect(() => {
    const created = new EasyMDE({
      element: textarea.current!,
      initialValue: firstValue(),
      placeholder,
      // Both would download files from outside hosts.
      autoDownloadFontAwesome: false,
      spellChecker: false,
      nativeSpellcheck: false,
      status: false,
      toolbar: false,
      maxHeight: 'max(80px, 100dvh - 22rem)',
      previewClass: 'template-markdown',
      renderingConfig: {
        sanitizerFunction: sanitize,
        // A placeholder such as "<dose>" is text, not HTML.
        markedOptions: { tokenizer: { html: () => undefined, tag: () => undefined } },
      },
      shortcuts: { togglePreview: null, toggleSideBySide: null, toggleFullScreen: null },
    })
    const { codemirror } = created
    // Undo would remove the initial text.
    codemirror.clearHistory()
    codemirror.getInputField().setAttribute('aria-label', label)
    // Its text is no field, and a double click selects a word
    codemirror.getWrapperElement().setAttribute('data-repeats', '')
    // Tab leaves the field, as everywhere else in a form.
    codemirror.addKeyMap({ Tab: false, 'Shift-Tab': false })
    // A placeholder such as "<dose>" counts as an open tag, and would indent the next lines.
    codemirror.setOption('smartIndent', false)
    codemirror.on('change', () => reportChange(created.value()))
    editor.current = created
    return () => {
      created.cleanup()
      created.toTextArea()
    }
  }, [label, placeholder])

  return (
    <div className="template-instructions rounded-md border border-line-strong focus-within:border-primary">
      <div className="flex divide-x border-b py-1">
        {TOOL_GROUPS.map((tools) => (
          <div key={tools[0]![0]} className="flex gap-0.5 px-1">
            {tools.map(([name, Icon, run]) => {
              const isPreview = name === 'Preview'
              return (
                <Button
                  key={name}
                  variant="quiet"
                  size="icon-sm"
                  title={name}
                  aria-label={name}
                  aria-pressed={isPreview ? isPreviewing : undefined}
                  disabled={isPreviewing && !isPreview}
                  className={cn(isPreview && isPreviewing && 'bg-hover text-ink')}
                  onClick={() => {
                    run(editor.current!)
                    if (isPreview) setIsPreviewing(!isPreviewing)
                  }}
                >
                  <Icon />
                </Button>
              )
            })}
          </div>
        ))}
      </div>
      <textarea ref={textarea} hidden />
    </div>
  )
}
