import Markdown from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { useAppStore } from '@/core/store'
import { Dialog, DialogContent, ScrollRegion } from '@/core/ui'
import './markdown.css'

/** Previews the store's `templateData`. */
export function TemplateInfoDialog({
  open,
  onOpenChange,
}: {
  open: boolean
  onOpenChange: (open: boolean) => void
}) {
  const template = useAppStore((state) => state.templateData)
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        title={<span className="capitalize">{template?.title}</span>}
        className="flex flex-col p-0"
      >
        <ScrollRegion
          aria-label="Template instructions"
          className="template-markdown overflow-y-auto rounded-b-xl px-5 pt-1 pb-5 capitalize"
        >
          {/* An image would be loaded from an outside host, and a link could reload the page during a recording. */}
          <Markdown remarkPlugins={[remarkGfm]} disallowedElements={['img', 'a']} unwrapDisallowed>
            {template?.desc}
          </Markdown>
        </ScrollRegion>
      </DialogContent>
    </Dialog>
  )
}
