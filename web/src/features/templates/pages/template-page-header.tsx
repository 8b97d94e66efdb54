/*
 * The header of the template pages: title, breadcrumbs and the buttons that fit the mode. A table
 * gives each mode its name and buttons, and the button's title then finds its handler in
 * `actions`. Starting a template fills the store first, and only then does the page change or the
 * parent's AI step begin.
 */
import { Plus, Save, Sparkles, type LucideIcon } from 'lucide-react'
import { useNavigate } from 'react-router'
import { AnalyticsEvent, AnalyticsEventType } from '@/core/enums'
import { useAppStore } from '@/core/store'
import { telemetry } from '@/core/telemetry'
import { ButtonWrapper, PageHeader, type Breadcrumb } from '@/core/ui'
import { CREATE_ROUTE, TEMPLATES_ROUTE } from './routes'
import { openTemplate } from './template-draft'

/**
 * 'default' is the template list, the other two are the editor.
 */
export type TemplatePageMode = 'default' | 'create' | 'edit'
/**
 * These titles are the visible text, the accessible name and the key of the handler at once, so
 * changing one here makes the compiler point to the other places.
 */
type TemplateHeaderAction = 'Create Template' | 'AI Generate Template' | 'Save Template'

interface HeaderButton {
  title: TemplateHeaderAction
  Icon: LucideIcon
  variant?: 'outline'
}

const SAVE_BUTTON: HeaderButton = { title: 'Save Template', Icon: Save }

const TEMPLATE_PAGE_CONFIG: Record<TemplatePageMode, { pageName: string; buttons: HeaderButton[] }> = {
  default: {
    pageName: 'Templates',
    buttons: [
      { title: 'Create Template', Icon: Plus },
      { title: 'AI Generate Template', Icon: Sparkles, variant: 'outline' },
    ],
  },
  create: { pageName: 'Create Template', buttons: [SAVE_BUTTON] },
  edit: { pageName: 'Edit Template', buttons: [SAVE_BUTTON] },
}

interface TemplatePageHeaderProps {
  mode: TemplatePageMode
  /**
   * Called only in 'default' mode, after an empty template has been opened.
   */
  onAiGenerate?: () => void
  /**
   * Needed in the editor modes: without it the save button does nothing.
   */
  onSave?: () => void
  isSaving?: boolean
}

/**
 * With null no stored draft can match, since a match needs an id. The template therefore starts
 * empty under a new draft id, and older drafts stay untouched.
 */
function beginTemplate(action: 'create' | 'ai', type: AnalyticsEventType): void {
  telemetry.track({ name: AnalyticsEvent.SCRIBEWEB_TEMPLATES_CLICKS, type })
  openTemplate(action, null)
}

export function TemplatePageHeader({ mode, onAiGenerate, onSave, isSaving }: TemplatePageHeaderProps) {
  const navigate = useNavigate()
  const { pageName, buttons } = TEMPLATE_PAGE_CONFIG[mode]
  // While editing, the title follows what is typed. An empty title falls back to “Edit Template”.
  const label = useAppStore((state) => (mode === 'edit' && state.templateData?.title) || pageName)
  const current: Breadcrumb = { label, href: '', isCurrentPage: true }

  const actions: Record<TemplateHeaderAction, (() => void) | undefined> = {
    'Create Template'() {
      // Comes before the navigation because the editor reads the store on its first render.
      beginTemplate('create', AnalyticsEventType.CREATE_TEMPLATE)
      void navigate(CREATE_ROUTE)
    },
    'AI Generate Template'() {
      // Stays on the current page: the parent decides what `onAiGenerate` shows.
      beginTemplate('ai', AnalyticsEventType.GENERATE_TEMPLATE)
      useAppStore.getState().clearWarningInfo()
      onAiGenerate?.()
    },
    'Save Template': onSave,
  }

  return (
    <PageHeader
      title={label}
      breadcrumbs={mode === 'default' ? [current] : [{ label: 'Templates', href: TEMPLATES_ROUTE }, current]}
    >
      {buttons.map(({ title, Icon, variant }) => (
        <ButtonWrapper
          key={title}
          variant={variant}
          aria-label={title}
          isLoading={isSaving}
          onClick={actions[title]}
        >
          <Icon />
          <span className="max-sm:hidden">{title}</span>
        </ButtonWrapper>
      ))}
    </PageHeader>
  )
}
