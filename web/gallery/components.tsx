/*
 * Shows the shared controls side by side, in their variants and states, on one page. `Components`
 * lays out the header and the sections. The larger sections are components of their own, so a
 * change of state in one does not render the others. State is held here only where a control needs
 * its owner to keep the value, as with the fields, the confirmation and the calendar. Nothing is
 * saved or sent: the handlers set local state, show a toast or do nothing.
 */
import { Check, Copy, Mic, MoreHorizontal, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import {
  Avatar,
  Badge,
  Button,
  ButtonWrapper,
  Checkbox,
  ConfirmDialog,
  DatePickerCalendar,
  Dialog,
  DialogClose,
  DialogContent,
  DialogTrigger,
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  Field,
  Hint,
  Input,
  Logo,
  Notice,
  OptionMultiSelect,
  OptionSelect,
  PageHeader,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Progress,
  RadioGroup,
  RadioItem,
  SearchableSelect,
  SearchField,
  Skeleton,
  Spinner,
  Switch,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  Textarea,
  toast,
  TooltipContent,
  TooltipRoot,
  TooltipTrigger,
} from '@/core/ui'
import { Row, Section } from './layout'

/**
 * The id is the name in lower case: `English (India)` becomes `english (india)`. The ids must stay
 * distinct, as `SearchableSelect` reports its choice by id.
 */
const languages = [
  'English (India)',
  'Hindi',
  'Gujarati',
  'Kannada',
  'Malayalam',
  'Tamil',
  'Telugu',
  'Bengali',
].map((name) => ({ id: name.toLowerCase(), name }))
/**
 * The `mode` state in `Fields` holds one of these ids and starts as `consultation`, so renaming
 * that id means changing the initial state too.
 */
const modes = [
  { id: 'consultation', name: 'Consultation', desc: 'Listens to your conversation and writes the notes' },
  { id: 'dictation', name: 'Dictation', desc: 'Writes down what you dictate' },
]

export function Components() {
  // In a multi-column layout `gap` spaces only the columns, so the distance between sections comes
  // from the `mb-4` on direct `section` children. A section wrapped in another element would lose
  // it. `Calendar` and the logo are given their `Section` here; the other components bring their
  // own.
  return (
    <>
      <PageHeader
        title="Components"
        breadcrumbs={[
          { label: 'Templates', href: '/template' },
          { label: 'Follow-up note', href: '/template/edit', isCurrentPage: true },
        ]}
      >
        <Button variant="outline">Discard</Button>
        <Button>Save</Button>
      </PageHeader>
      <div className="columns-1 gap-4 p-5 md:columns-2 xl:columns-3 [&>section]:mb-4">
        <Buttons />
        <Fields />
        <Choices />
        <Overlays />
        <Messages />
        <Waiting />
        <Section title="Calendar">
          <Calendar />
        </Section>
        <TabsExample />
        <Section title="Logo">
          <Logo />
          {/* The picture is drawn for light grounds; `Logo` follows the theme. */}
          <div data-theme="doctor-light" className="w-fit rounded-md bg-surface p-2">
            <img src="/assets/nalvo-logo-desktop.svg" alt="nalvo.scribe" width={192} height={32} />
          </div>
        </Section>
      </div>
    </>
  )
}

/**
 * The rows show the variants, then the buttons that are disabled or loading, then the sizes.
 * Buttons with only an icon carry an `aria-label`, since they have no text to name them. None has
 * a handler, so a click shows no more than the button's own response.
 */
function Buttons() {
  return (
    <Section title="Buttons">
      <Row>
        <Button>
          <Mic />
          Start transcribing
        </Button>
        <Button variant="outline">Edit details</Button>
        <Button variant="quiet">Cancel</Button>
        <Button variant="destructive">Discard</Button>
        <Button variant="link">Sign up</Button>
      </Row>
      <Row>
        <Button disabled>Publish</Button>
        <Button variant="outline" disabled>
          Print
        </Button>
        <ButtonWrapper isLoading>Save and start</ButtonWrapper>
        <ButtonWrapper variant="outline" isLoading>
          Save
        </ButtonWrapper>
      </Row>
      <Row>
        <Button size="sm">Small</Button>
        <Button size="lg">Large</Button>
        <Button variant="outline" size="icon" aria-label="Copy">
          <Copy />
        </Button>
        <Button variant="quiet" size="icon-sm" aria-label="More">
          <MoreHorizontal />
        </Button>
      </Row>
    </Section>
  )
}

/**
 * A `Field` passes props for the control to its child function. They are spread last, so they win
 * over a prop of the same name written before them. The language select takes only the `id` from
 * them. The error under the mobile number is fixed text: it fits the nine digits given at first,
 * and typing a tenth does not clear it.
 */
function Fields() {
  // Shared by the language selects. It starts with English (India) and Hindi, which already
  // reaches `maxSelections`, so the full state shows at once. The searchable select shows the
  // first entry, and its choice replaces the list with that one language; an id that matches none
  // would leave the list empty, and `chosen[0]?.id` undefined. The select with `selected={[]}` is
  // passed an empty list whatever is picked in it, and the pick goes to the others instead.
  const [chosen, setChosen] = useState(languages.slice(0, 2))
  const [mode, setMode] = useState('consultation')
  return (
    <Section title="Fields">
      <Field label="Patient's name" required>
        {(control) => <Input placeholder="Full name" {...control} />}
      </Field>
      <Field label="Mobile" error="A mobile number has 10 digits. This one has 9.">
        {(control) => <Input defaultValue="987654321" {...control} />}
      </Field>
      <Field label="Consultation mode">
        {(control) => (
          <OptionSelect name="mode" value={mode} options={modes} onSelectionChange={setMode} {...control} />
        )}
      </Field>
      <Field label="Languages" hint="Up to two languages.">
        {({ id }) => (
          <OptionMultiSelect
            id={id}
            options={languages}
            selected={chosen}
            onSelectionChange={setChosen}
            maxSelections={2}
          />
        )}
      </Field>
      <OptionMultiSelect
        options={languages}
        selected={[]}
        onSelectionChange={setChosen}
        placeholder="Languages"
      />
      <OptionMultiSelect options={languages} selected={chosen} onSelectionChange={setChosen} disabled />
      <SearchableSelect
        value={chosen[0]?.id}
        options={languages}
        onSelectionChange={(id) => setChosen(languages.filter((language) => language.id === id))}
      />
      <SearchField placeholder="Search templates" value="" onChange={() => {}} />
      <Input disabled defaultValue="Not yours to change" aria-label="Disabled" />
      <Textarea placeholder="Notes for the assistant" aria-label="Notes" />
    </Section>
  )
}

/**
 * The switches, boxes and radio buttons get only defaults and keep their own state. The group's
 * default must equal the value of one of its items.
 */
function Choices() {
  // `as const` keeps `'indeterminate'` a literal type; without it the list would widen to booleans
  // and strings. `String(checked)` gives three distinct keys, as React's key type has no booleans.
  return (
    <Section title="Choices">
      <label className="flex items-center justify-between">
        Play a sound when recording starts
        <Switch defaultChecked />
      </label>
      <label className="flex items-center justify-between">
        Download notes automatically
        <Switch />
      </label>
      <Row>
        {([true, false, 'indeterminate'] as const).map((checked) => (
          <label key={String(checked)} className="mr-3 flex items-center gap-2">
            <Checkbox defaultChecked={checked} />
            Vitals
          </label>
        ))}
      </Row>
      <RadioGroup defaultValue="today">
        <RadioItem value="today">Today</RadioItem>
        <RadioItem value="week">This week</RadioItem>
      </RadioGroup>
    </Section>
  )
}

/**
 * The dialog, menu, popover and tooltip open from triggers nested inside them, and need no state
 * here. `ConfirmDialog` is the exception: an ordinary button beside it opens it.
 */
function Overlays() {
  // Set to true by the Confirm button, and from then on by the dialog through `onOpenChange`.
  // Without that handler the dialog could not close, as `open` would stay true.
  const [asking, setAsking] = useState(false)
  // The select in the dialog lets one layer be opened over another. The toast functions are taken
  // off `toast` and called as `show`, so they must work without `this`. Their buttons count from
  // 1: success, error, info, warning. Each toast is asked to stay until dismissed, so several can
  // be compared at once.
  return (
    <Section title="Overlays">
      <Row>
        <Dialog>
          <DialogTrigger asChild>
            <Button variant="outline">Dialog</Button>
          </DialogTrigger>
          <DialogContent
            title="Edit details"
            description="These settings hold for this session only."
            footer={
              <>
                <DialogClose asChild>
                  <Button variant="outline">Cancel</Button>
                </DialogClose>
                <Button>Save</Button>
              </>
            }
          >
            <Field label="Languages">
              {({ id }) => (
                <OptionMultiSelect id={id} options={languages} selected={[]} onSelectionChange={() => {}} />
              )}
            </Field>
          </DialogContent>
        </Dialog>
        <Button variant="outline" onClick={() => setAsking(true)}>
          Confirm
        </Button>
        <ConfirmDialog
          open={asking}
          onOpenChange={setAsking}
          title="Discard this recording?"
          description="The recording and everything written from it will be deleted. This can't be undone."
          confirmText="Discard"
          variant="destructive"
          onConfirm={() => toast.success('Recording discarded')}
        />
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="outline">Menu</Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent>
            <DropdownMenuLabel>Clinical note</DropdownMenuLabel>
            <DropdownMenuItem>
              <Pencil />
              Rename
            </DropdownMenuItem>
            <DropdownMenuItem disabled>
              <Copy />
              Copy
            </DropdownMenuItem>
            <DropdownMenuCheckboxItem checked>Compact print</DropdownMenuCheckboxItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem variant="destructive">
              <Trash2 />
              Delete
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <Popover>
          <PopoverTrigger asChild>
            <Button variant="outline">Popover</Button>
          </PopoverTrigger>
          <PopoverContent className="w-64">Anything that belongs to one control.</PopoverContent>
        </Popover>
        <TooltipRoot>
          <TooltipTrigger>
            <Button variant="outline">Tooltip</Button>
          </TooltipTrigger>
          <TooltipContent>Copies the note as text</TooltipContent>
        </TooltipRoot>
        <Hint text="Ravi Sample">
          <Avatar>RS</Avatar>
        </Hint>
      </Row>
      <Row>
        {[toast.success, toast.error, toast.info, toast.warning].map((show, index) => (
          <Button
            key={index}
            variant="quiet"
            size="sm"
            onClick={() => show('Note copied', { description: 'Paste it anywhere.', untilDismissed: true })}
          >
            Toast {index + 1}
          </Button>
        ))}
      </Row>
    </Section>
  )
}

/**
 * The notices differ in tone and in what they carry: a title alone, an action, or text below it.
 * `onDismiss` is empty, so nothing here takes the first notice away. The first notice and the
 * `Booked` badge name no tone, and so show the default.
 */
function Messages() {
  return (
    <Section title="Messages">
      <Notice title="The summary of the last visit was added" onDismiss={() => {}} />
      <Notice tone="success" title="Published to the medical record" />
      <Notice
        tone="warning"
        title="Low microphone level"
        action={<Button size="sm">Check microphone</Button>}
      >
        Move closer, or choose another microphone.
      </Notice>
      <Notice tone="danger" title="3 parts of the recording could not be uploaded">
        They are kept on this computer and sent when you are back online.
      </Notice>
      <Row>
        <Badge>Booked</Badge>
        <Badge tone="primary">Ongoing</Badge>
        <Badge tone="success">
          <Check />
          Saved
        </Badge>
        <Badge tone="warning">Draft</Badge>
        <Badge tone="danger">Failed</Badge>
        <Badge tone="info">New</Badge>
      </Row>
    </Section>
  )
}

/**
 * Nothing here advances: the progress stays at 40. It has no text of its own, so `aria-label`
 * names it. The second skeleton sets only a height, and leaves its width to the component.
 */
function Waiting() {
  return (
    <Section title="Waiting">
      <Row>
        <Spinner /> Writing the note…
      </Row>
      <Progress value={40} aria-label="Download" />
      <Skeleton className="h-4 w-2/3" />
      <Skeleton className="h-4" />
    </Section>
  )
}

function Calendar() {
  // Months count from 0, so this is 17 June 2026, and `new Date(2026, 5)` below is the first of
  // June. Both are fixed, so the same month opens whatever today's date is. The type admits
  // undefined for when no day is chosen.
  const [day, setDay] = useState<Date | undefined>(new Date(2026, 5, 17))
  return (
    <DatePickerCalendar mode="single" selected={day} onSelect={setDay} defaultMonth={new Date(2026, 5)} />
  )
}

/**
 * `note` is the only value with a `TabsContent`, so it is the one chosen at first; Context and
 * Transcript have nothing to show below the list. A further content needs the same `value` as its
 * trigger. Records shows the disabled state.
 */
function TabsExample() {
  return (
    <Section title="Tabs">
      <Tabs defaultValue="note">
        <TabsList>
          <TabsTrigger value="context">Context</TabsTrigger>
          <TabsTrigger value="note">Clinical note</TabsTrigger>
          <TabsTrigger value="transcript">Transcript</TabsTrigger>
          <TabsTrigger value="records" disabled>
            Records
          </TabsTrigger>
        </TabsList>
        <TabsContent value="note" className="pt-3 text-ink-soft">
          The content of the chosen tab.
        </TabsContent>
      </Tabs>
    </Section>
  )
}
