/*
 * Builds the actions that write the store's app-wide fields, such as the banner, the warning, the
 * queue and the loader count. Each action hands a patch to the injected `change`. Plain setters
 * replace a field whole, while those that depend on the current value pass a function of the
 * state. Nested records go through `merged`, which returns the same object if the patch changes
 * nothing.
 */
import { merged, type Change } from './change'
import { bannerFields, NO_BANNER, NO_RECORDING, warningFields } from './defaults'
import type { AppActions } from './state'

export function appActions(change: Change): AppActions {
  return {
    setWorkspaceID: (workspaceID) => change({ workspaceID }),
    setAppConfig: (appConfig) => change({ appConfig }),
    setUserLevelPreferences: (userLevelPreferences) => change({ userLevelPreferences }),
    setPlayAudioCues: (playAudioCues) => change({ playAudioCues }),
    setSearchedPatientsList: (searchedPatientsList) => change({ searchedPatientsList }),
    setTemplateData: (templateData) => change({ templateData }),
    setUserSelectedTemplatesList: (userSelectedTemplatesList) => change({ userSelectedTemplatesList }),
    setTemplateNameById: (templateNameById) => change({ templateNameById }),
    setTemplateAction: (templateAction) => change({ templateAction }),
    setLoggedInUserDetails: (loggedInUserDetails) => change({ loggedInUserDetails }),
    setUserRegion: (userRegion) => change({ userRegion }),
    setSelectedMicrophone: (selectedMicrophone) => change({ selectedMicrophone }),
    setSystemAudioDefault: (systemAudioDefault) => change({ systemAudioDefault }),
    setSessionSystemAudioOverride: (sessionSystemAudioOverride) => change({ sessionSystemAudioOverride }),
    // The callback is stored, not called: `change` would take a bare function for an updater, but
    // here it is wrapped in a patch.
    setRefreshPastSessionsCallback: (refreshPastSessionsCallback) => change({ refreshPastSessionsCallback }),
    setOnboardingState: (state) => change({ onboarding_state: state }),
    setSidebarActiveTab: (sidebarActiveTab) => change({ sidebarActiveTab }),
    setIsRecordsTabActive: (isRecordsTabActive) => change({ isRecordsTabActive }),
    setIsVitalsGridOpen: (isVitalsGridOpen) => change({ isVitalsGridOpen }),
    setQueueCount: (queueCount) => change({ queueCount }),
    setQueueRecordingAppointmentId: (queueRecordingAppointmentId) => change({ queueRecordingAppointmentId }),
    setPendingQueueHandoff: (pendingQueueHandoff) => change({ pendingQueueHandoff }),
    setAutoStartRecording: (autoStartRecording) => change({ autoStartRecording }),
    setNewSessionId: (newSessionId) => change({ newSessionId }),

    setWarningInfo: (info) => change(warningFields(info)),
    // An empty info still yields every warning key, set to undefined, so nothing of the last
    // warning stays.
    clearWarningInfo: () => change(warningFields({})),
    // The number goes up even when the same banner is set twice, so the second call still counts
    // as a change.
    setBannerInfo: (info) =>
      change(({ bannerNumber }) => ({ ...bannerFields(info), bannerNumber: bannerNumber + 1 })),
    clearBannerInfo: () => change(NO_BANNER),
    clearOnboardingState: () => change({ onboarding_state: null }),
    // Setting only `doctorId` keeps the clinic, queues and day that were chosen before.
    setQueueSelection: (selection) =>
      change((state) => ({ queueSelection: merged(state.queueSelection, selection) })),
    incrementFullScreenLoaderCount: () =>
      change((state) => ({ fullScreenLoaderCount: state.fullScreenLoaderCount + 1 })),
    // Loaders may overlap, so each increment needs its own decrement: after two increments, one
    // decrement leaves 1. A surplus decrement stops at 0, as a negative count would swallow the
    // next increment.
    decrementFullScreenLoaderCount: () =>
      change((state) => ({ fullScreenLoaderCount: Math.max(0, state.fullScreenLoaderCount - 1) })),
    // A known id returns the same array, so adding it twice changes nothing.
    addCompletedQueueAppointment: (appointmentId) =>
      change(({ completedQueueAppointments: known }) => ({
        completedQueueAppointments: known.includes(appointmentId) ? known : [...known, appointmentId],
      })),
    removeCompletedQueueAppointment: (appointmentId) =>
      change(({ completedQueueAppointments: known }) => ({
        completedQueueAppointments: known.filter((id) => id !== appointmentId),
      })),
    setRecordingSessionId: (sessionId) =>
      change((state) => ({
        sessionV2Ongoing: merged(state.sessionV2Ongoing, { recording_session_id: sessionId }),
      })),
    clearRecordingSessionId: () =>
      change((state) => ({ sessionV2Ongoing: merged(state.sessionV2Ongoing, NO_RECORDING) })),
    setPatientByOid: (oid, patient) =>
      change((state) => ({ patientsByOid: merged(state.patientsByOid, { [oid]: patient }) })),

    // Resets only the fields listed. Session contents, preferences, workspace and queue data stay,
    // and so does `bannerNumber`, which `NO_BANNER` doesn't hold.
    clearStore: () =>
      change({
        templateData: null,
        ...NO_BANNER,
        warningMessage: undefined,
        warningIcon: undefined,
        warningAction: undefined,
        warningListHeader: undefined,
        warningListItems: undefined,
        warningType: undefined,
        playAudioCues: false,
        sidebarActiveTab: 'past_sessions',
        sessionSystemAudioOverride: null,
        sessionV2Ongoing: NO_RECORDING,
        patientsByOid: {},
      }),
  }
}
