export { cn } from './cn'
export { dayLabel, formatDateTime, formatRelativeTime, type TimeInput } from './time-texts'
export { useLatest } from './use-latest'
export { useOnlineStatus } from './use-online-status'
export { ThemeProvider, useTheme, type ThemeName, type ThemeProviderProps } from './theme/theme-provider'
export * as toast from './toast'

export { Avatar } from './avatar'
export { Badge, type BadgeProps } from './badge'
export { Button, type ButtonProps } from './button'
export { ButtonWrapper, type ButtonWrapperProps } from './button-wrapper'
export { Checkbox } from './checkbox'
export { ConfirmDialog, type ConfirmDialogProps } from './confirm-dialog'
export { DatePickerCalendar } from './date-picker-calendar'
export { Dialog, DialogClose, DialogContent, DialogTrigger, type DialogContentProps } from './dialog'
export {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from './dropdown-menu'
export { Field, type FieldProps } from './field'
export { Hint, type HintProps } from './hint'
export { Input } from './input'
export { Logo, LogoMark } from './logo'
export { Notice, type NoticeProps } from './notice'
export { onDemand } from './on-demand'
export { OptionMultiSelect, type MultiSelectOption, type OptionMultiSelectProps } from './option-multi-select'
export { OptionSelect, type OptionSelectProps, type SelectOption } from './option-select'
export { PageHeader, type Breadcrumb, type PageHeaderProps } from './page-header'
export { Popover, PopoverAnchor, PopoverClose, PopoverContent, PopoverTrigger } from './popover'
export { Progress } from './progress'
export { RadioGroup, RadioItem } from './radio-group'
export { SearchableSelect, type SearchableSelectProps } from './searchable-select'
export { singleClick } from './single-click'
export { Skeleton } from './skeleton'
export { SPARKLE_PATH, SparkleIcon } from './sparkle-icon'
export { Spinner } from './spinner'
export { Switch } from './switch'
export { Tabs, TabsContent, TabsList, TabsTrigger } from './tabs'
export { Textarea } from './textarea'
export { TooltipContent, TooltipRoot, TooltipTrigger, type TooltipContentProps } from './tooltip'
export { AlertBanner, GlobalWarningBanner, type AlertBannerProps } from './alert-banner'
export { SessionBodySkeleton, SessionPageSkeleton } from './session-skeletons'
export { SessionToastCard, type SessionToastCardProps } from './session-toast-card'
