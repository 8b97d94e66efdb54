/*
 * Defines the shape of the page's one store: the state fields, the actions that change them, and
 * their union `AppStore`, which store.ts fills from the defaults and two sets of actions. Sessions
 * live in one map by id, and other fields refer to them by id only, so an id may point at a
 * session that is not in the map. The session actions reach into that map, while most app actions
 * replace a single field. Part of the state is written to the tab's session storage and restored
 * after a reload.
 */
import type { ReactNode } from 'react'
import type { OnboardingState } from '@/core/enums'
import type { SessionPatient } from './patient-types'
import type {
  DocumentLoadStatus,
  DocumentSaveStatus,
  SessionContent,
  SessionDocument,
  SessionUiState,
} from './session-types'
import type {
  AppConfig,
  BannerInfo,
  EditableTemplate,
  LoggedInUserDetails,
  MicrophoneChoice,
  PendingQueueHandoff,
  QueueSelection,
  TemplateOption,
  UserLevelPreferences,
  UserRegion,
  WarningInfo,
} from './types'

export type SidebarTab = 'past_sessions' | 'my_queue'

export interface AppStoreState {
  workspaceID: string
  appConfig: AppConfig
  userLevelPreferences: UserLevelPreferences
  playAudioCues: boolean
  warningMessage: string | undefined
  warningIcon: ReactNode
  warningAction: ReactNode
  warningListHeader: string | undefined
  warningListItems: string[] | undefined
  warningType: WarningInfo['type']
  /**
   * Survives `clearStore`, which clears the message but leaves the screen that was last set.
   */
  warningScreen: string | undefined
  warningAutoCloseMs: number | undefined
  /** The matches of the last patient search. */
  searchedPatientsList: SessionPatient[]
  templateData: EditableTemplate | null
  userSelectedTemplatesList: TemplateOption[]
  templateNameById: Record<string, string>
  templateAction: 'create' | 'ai' | 'edit'
  loggedInUserDetails: LoggedInUserDetails | null
  userRegion: UserRegion | null
  selectedMicrophone: MicrophoneChoice | null
  systemAudioDefault: boolean
  /** The choice for the next recording; null follows `systemAudioDefault`. */
  sessionSystemAudioOverride: boolean | null
  refreshPastSessionsCallback: (() => void) | null
  bannerTitle: string | undefined
  bannerSubtitle: string | undefined
  bannerActionComponent: ReactNode
  bannerTimeout: number | undefined
  showBannerCrossIcon: boolean | undefined
  /** Incremented for each banner, to distinguish a repeated banner from the one on screen. */
  bannerNumber: number
  onboarding_state: OnboardingState | null
  sidebarActiveTab: SidebarTab
  isRecordsTabActive: boolean
  isVitalsGridOpen: boolean
  queueCount: number | null
  queueSelection: QueueSelection
  queueRecordingAppointmentId: string | null
  /**
   * A count instead of a flag lets overlapping tasks each hold the loader. A decrement at the
   * initial count changes nothing.
   */
  fullScreenLoaderCount: number
  pendingQueueHandoff: PendingQueueHandoff | null
  autoStartRecording: boolean
  /** Appointments that were completed in this tab. */
  completedQueueAppointments: string[]
  /** The session being recorded; empty when there is none. */
  sessionV2Ongoing: { recording_session_id: string }
  /**
   * Empty when there is none. A reload empties it if its session was dropped, and as long as it
   * names a session, that session stays in storage even when it ended days ago.
   */
  newSessionId: string
  patientsByOid: Record<string, SessionPatient>
  /**
   * By session id. A lookup can find nothing, so readers must handle undefined.
   */
  sessionV2ContentById: Record<string, SessionContent>
}

export interface SessionActions {
  /**
   * Creates the session from the defaults if the id is unknown. An object is merged into the
   * session, but a function must return the whole content, unlike the function given to
   * `changeSession`, which returns a patch.
   */
  setSessionV2Content: (
    sessionId: string,
    patch: Partial<SessionContent> | ((content: SessionContent) => SessionContent),
  ) => void
  /**
   * Looks for the document in the context, transcript and note lists alike. An unknown id, or a
   * patch equal to the present values, changes nothing.
   */
  setSessionV2Document: (sessionId: string, documentId: string, patch: Partial<SessionDocument>) => void
  /**
   * The document's `document_type` decides which list it joins. The session must exist already,
   * because an unknown one is not created here.
   */
  addSessionV2Document: (sessionId: string, document: SessionDocument) => void
  removeSessionV2Document: (sessionId: string, documentId: string) => void
  /**
   * Ignores an unknown session, whereas `setSessionV2Content` would create it.
   */
  setSessionV2Ui: (sessionId: string, patch: Partial<SessionUiState>) => void
  setTranscriptLangLoading: (sessionId: string, lang: string, loading: boolean) => void
  setDocLoadStatus: (sessionId: string, documentId: string, status: DocumentLoadStatus) => void
  setDocSaveStatus: (sessionId: string, documentId: string, status: DocumentSaveStatus) => void
  clearSessionV2Content: (sessionId: string) => void
}

/**
 * Ties a setter's parameter to the type of its field, so the two can't drift apart:
 * `Setter<'queueCount'>` takes `number | null`.
 */
type Setter<Field extends keyof AppStoreState> = (value: AppStoreState[Field]) => void

export interface AppActions {
  setWorkspaceID: Setter<'workspaceID'>
  setAppConfig: Setter<'appConfig'>
  setUserLevelPreferences: Setter<'userLevelPreferences'>
  setPlayAudioCues: Setter<'playAudioCues'>
  setSearchedPatientsList: Setter<'searchedPatientsList'>
  setTemplateData: Setter<'templateData'>
  setUserSelectedTemplatesList: Setter<'userSelectedTemplatesList'>
  setTemplateNameById: Setter<'templateNameById'>
  setTemplateAction: Setter<'templateAction'>
  setLoggedInUserDetails: Setter<'loggedInUserDetails'>
  setUserRegion: Setter<'userRegion'>
  setSelectedMicrophone: Setter<'selectedMicrophone'>
  setSystemAudioDefault: Setter<'systemAudioDefault'>
  setSessionSystemAudioOverride: Setter<'sessionSystemAudioOverride'>
  setRefreshPastSessionsCallback: Setter<'refreshPastSessionsCallback'>
  setOnboardingState: Setter<'onboarding_state'>
  setSidebarActiveTab: Setter<'sidebarActiveTab'>
  setIsRecordsTabActive: Setter<'isRecordsTabActive'>
  setIsVitalsGridOpen: Setter<'isVitalsGridOpen'>
  setQueueCount: Setter<'queueCount'>
  setQueueRecordingAppointmentId: Setter<'queueRecordingAppointmentId'>
  setPendingQueueHandoff: Setter<'pendingQueueHandoff'>
  setAutoStartRecording: Setter<'autoStartRecording'>
  setNewSessionId: Setter<'newSessionId'>

  /** Replaces the whole warning: omitted fields are cleared. */
  setWarningInfo: (info: WarningInfo) => void
  clearWarningInfo: () => void
  /** Replaces the whole banner: omitted fields are cleared. */
  setBannerInfo: (info: BannerInfo) => void
  clearBannerInfo: () => void
  clearOnboardingState: () => void
  setQueueSelection: (change: Partial<QueueSelection>) => void
  incrementFullScreenLoaderCount: () => void
  decrementFullScreenLoaderCount: () => void
  /**
   * Adding an id that is already listed changes nothing and notifies nobody.
   */
  addCompletedQueueAppointment: (appointmentId: string) => void
  removeCompletedQueueAppointment: (appointmentId: string) => void
  setRecordingSessionId: (sessionId: string) => void
  clearRecordingSessionId: () => void
  setPatientByOid: (oid: string, patient: SessionPatient) => void
  /** Resets the view state. Sessions, settings and the signed-in doctor are kept. */
  clearStore: () => void
}

export type AppStore = AppStoreState & AppActions & SessionActions
