/** The ABHA enrolment SDK is a third-party script. It runs in the page /abha-frame.html. */
import { currentAccessToken } from '@/core/access-token'
import { settings } from '@/core/settings'
import type { AbhaProfile } from './abha-profile'

/** Must match the element in abha-frame.html. */
const CONTAINER_ID = 'abha_patient_sdk_container'

interface AbhaCallbacks {
  onSuccess: (result?: { response?: { data?: { profile?: AbhaProfile } } }) => void
  onError: (failure?: { error?: unknown }) => void
  onAbhaClose: () => void
  onSkipAbha: () => void
}

/** Attributes of the frame element, from which its page learns what to load. */
export function abhaFrameAttributes() {
  const { cdnBase, version, scriptDigest, styleDigest } = settings.abha
  return {
    'data-script': `${cdnBase}/${version}/abha.js`,
    'data-script-digest': scriptDigest,
    'data-style': `${cdnBase}/${version}/abha.css`,
    'data-style-digest': styleDigest,
  }
}

/** @throws an error whose message can be shown to the doctor, or whatever the SDK throws. */
export function startAbhaSdk(frame: HTMLIFrameElement, callbacks: AbhaCallbacks): void {
  const page: (Window & { initAbhaApp?: (options: object) => void }) | null = frame.contentWindow
  if (!frame.contentDocument || typeof page?.initAbhaApp !== 'function')
    throw new Error('Could not load the ABHA SDK. Please try again.')
  if (!frame.contentDocument.getElementById(CONTAINER_ID))
    throw new Error('The ABHA frame did not load correctly. Please try again.')
  page.initAbhaApp({
    clientId: 'ext',
    containerId: CONTAINER_ID,
    data: { accessToken: currentAccessToken() ?? '', skipABHAEnable: true },
    ...callbacks,
  })
}
