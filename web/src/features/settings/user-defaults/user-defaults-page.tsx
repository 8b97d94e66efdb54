/*
 * Renders the user defaults as a grid of cards, one for each preference. Each control shows its
 * value from useUserDefaults and reports a change back to it; nothing is sent before a save. A
 * save starts from the footer's button or from outside through saveRef, which also works while
 * another page is shown. Both ways lead to the same function, which calls onClose when it
 * succeeds.
 */
import { Cpu, Download, FileText, Languages, MessagesSquare, Plug, Volume2 } from 'lucide-react'
import { useImperativeHandle, type Ref } from 'react'
import { useAppStore } from '@/core/store'
import { Button, ButtonWrapper, OptionMultiSelect, OptionSelect, Switch } from '@/core/ui'
import { autoDetectFirst, languageChoice, MODEL_TYPES } from '@/core/user-config'
import { SettingsCard, SettingsPage } from '../settings-layout'
import { useUserDefaults } from './use-user-defaults'

/** Saves the edits and closes the dialog. Null if there are none to save. */
export type SaveDefaults = (() => Promise<void>) | null

interface UserDefaultsPageProps {
  /**
   * False removes only the markup. The hooks go on running, which keeps the edits and saveRef up
   * to date.
   */
  isShown: boolean
  /**
   * Written by this page and read by its parent. React resets it to null when the page unmounts.
   */
  saveRef: Ref<SaveDefaults>
  /**
   * Called by Cancel, which drops the edits, and after a successful save.
   */
  onClose: () => void
}

/** Stays mounted while another page is shown, so that its edits last until the dialog closes. */
export function UserDefaultsPage({ isShown, saveRef, onClose }: UserDefaultsPageProps) {
  const config = useAppStore((state) => state.appConfig)
  // Choosing a template puts the library's copy of it into the edits. That counts as a change only
  // if its id differs from the stored one, whatever other fields the two copies carry.
  const library = useAppStore((state) => state.userSelectedTemplatesList)
  const { form, edit, showsSystemAudio, systemAudio, setSystemAudio, canSave, isSaving, save } =
    useUserDefaults(onClose)
  // There is no dependency list on purpose: the function closes over the edits of its render, so
  // it has to be replaced after each one, or an outside save would write older edits. It is null
  // during a save, so a second one can't start alongside the first.
  useImperativeHandle<SaveDefaults, SaveDefaults>(saveRef, () => (canSave && !isSaving ? save : null))
  // Must stay below the hooks. React needs the same hooks in each render, and saveRef has to be
  // set on a hidden page, too.
  if (!isShown) return null

  const languages = autoDetectFirst(config.supported_languages)
  // The cards are inert during a save because the save took its edits when it started; a later
  // change would not be part of it. Cancel stays usable, as it is in the footer: it closes the
  // dialog without stopping the save. Removing the last language disables "Save changes", whereas
  // output formats and integrations may be left empty. The language handler passes on the result
  // of languageChoice as it is, so that function returns a partial set of preferences, not a list.
  // The fallback to an empty list covers a configuration without integrations.
  return (
    <SettingsPage
      footer={
        <>
          <Button variant="outline" onClick={onClose}>
            Cancel
          </Button>
          <ButtonWrapper isLoading={isSaving} disabled={!canSave} onClick={() => void save()}>
            Save changes
          </ButtonWrapper>
        </>
      }
    >
      <div inert={isSaving} className="grid gap-3 md:grid-cols-2">
        <SettingsCard
          icon={<Cpu />}
          title="AI Model Preferences"
          description="Choose your default AI model for note generation. You can still override this per session."
        >
          <OptionSelect
            name="model"
            aria-label="AI model"
            options={MODEL_TYPES}
            value={form.model_type}
            onSelectionChange={(model_type) => edit({ model_type })}
          />
        </SettingsCard>
        <SettingsCard
          icon={<Languages />}
          title="Speech Recognition"
          description="Choose your default input languages for speech recognition. You can still override this per session."
        >
          <OptionMultiSelect
            placeholder="Select input languages"
            maxSelections={4}
            options={languages}
            selected={form.input_languages}
            onSelectionChange={(chosen) => edit(languageChoice(chosen))}
          />
        </SettingsCard>
        <SettingsCard
          icon={<FileText />}
          title="Default Output Format(s)"
          description="Choose your default output formats for note generation. You can still override this per session."
        >
          <OptionMultiSelect
            placeholder="Select output formats"
            maxSelections={1}
            options={library}
            selected={form.output_format_template}
            onSelectionChange={(output_format_template) => edit({ output_format_template })}
          />
        </SettingsCard>
        <SettingsCard
          icon={<MessagesSquare />}
          title="Default Mode"
          description="Choose your default mode for note generation. You can still override this per session."
        >
          <OptionSelect
            name="mode"
            aria-label="Default mode"
            options={config.consultation_modes}
            value={form.consultation_mode}
            onSelectionChange={(consultation_mode) => edit({ consultation_mode })}
          />
        </SettingsCard>
        <SettingsCard
          icon={<Download />}
          title="Auto Download"
          description="Choose whether to automatically download recordings after each session. You can override this per session."
        >
          <Switch
            aria-label="Auto Download"
            checked={form.auto_download}
            onCheckedChange={(auto_download) => edit({ auto_download })}
          />
        </SettingsCard>
        {showsSystemAudio && (
          <SettingsCard
            icon={<Volume2 />}
            title="System Audio"
            description="Choose whether system audio is recorded along with your microphone. You can override this per session."
          >
            <Switch aria-label="System Audio" checked={systemAudio} onCheckedChange={setSystemAudio} />
          </SettingsCard>
        )}
        <SettingsCard
          icon={<Plug />}
          title="Integration Templates"
          description="Select an integration template to use with your sessions."
        >
          <OptionMultiSelect
            placeholder="Select integration template"
            maxSelections={1}
            options={config.supported_integrations ?? []}
            selected={form.integrations}
            onSelectionChange={(integrations) => edit({ integrations })}
          />
        </SettingsCard>
      </div>
    </SettingsPage>
  )
}
