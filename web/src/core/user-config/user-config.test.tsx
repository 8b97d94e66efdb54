/*
 * Runs the hook, the reads and the copy to the store together against a made-up service, and
 * checks what the store ends up with. Apart from one check of `toUserConfig`, each test opens a
 * page with the answers the service will give and mounts the hook, which reads the configuration
 * and the library. The sources must be provided before mounting, because the hook throws without
 * them.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, renderHook, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { toUserConfig, type UserConfig } from './user-config'

const hindi = { id: 'hi', name: 'Hindi' }
const tamil = { id: 'ta', name: 'Tamil' }
const detect = { id: 'auto_detect', name: 'Auto Detect Language' }
const soap = { id: 't1', name: 'SOAP' }

const document: UserConfig = {
  user_details: { 'w-id': 'w1' },
  supported_languages: [hindi, tamil, detect],
  selected_preferences: { languages: [tamil], output_formats: [soap], model_type: 'lite' },
  notes_ids: [{ id: 'n1', name: 'Note' }],
}

/** A page whose service returns these responses in order, and then repeats the last one. */
async function openPage(answers: { config: (UserConfig | null)[]; library?: (object[] | null)[] }) {
  // The reads, the mirror and the sources keep their state in module variables, so each page needs
  // new modules. The store is imported after the reset too, or the test would look at another
  // store than the one the hook writes.
  vi.resetModules()
  const { useAppStore } = await import('@/core/store')
  const userConfig = await import('.')
  // With `[document, null]` the first read gets the document and every later one null.
  const next = <T,>(list: T[]) => (list.length > 1 ? list.shift() : list[0])
  const library = answers.library ?? [[soap]]
  let noticed = () => {}
  const readUserConfig = vi.fn(async () => next(answers.config) ?? null)
  userConfig.provideUserConfigSources({
    readUserConfig,
    // The list must be put in the store here, since the mirror takes the library from there and
    // not from the returned data. A null answer leaves the store as it was.
    loadMyTemplates: async () => {
      const data = next(library) as (typeof soap)[] | null
      if (!data) return { ok: false, message: 'No' }
      useAppStore.getState().setUserSelectedTemplatesList(data)
      return { ok: true, data }
    },
    allTemplatesQuery: { queryKey: ['all'], queryFn: async () => [] },
    onPrintConfigUpdated: (callback) => {
      noticed = callback
      return () => {}
    },
  })
  const client = new QueryClient()
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  )
  const mount = async () => {
    const { result, unmount } = renderHook(() => userConfig.useAppConfigFetch(), { wrapper })
    await waitFor(() => expect(client.isFetching()).toBe(0))
    await act(async () => {})
    return { result, unmount }
  }
  return { ...userConfig, state: useAppStore.getState, mount, readUserConfig, notice: () => noticed() }
}

beforeEach(() => sessionStorage.clear())
afterEach(() => vi.restoreAllMocks())

it("turns the doctor's numeric id into text, as the appointments' links to sessions have it", () => {
  expect(toUserConfig({ user_details: { oid: 42 } })?.user_details?.oid).toBe('42')
})

describe('mirroring the configuration to the store', () => {
  it('copies the saved preferences that are still offered', async () => {
    const page = await openPage({ config: [document] })
    // The service sends n1 without a time, so the 7 set here must survive the copy.
    page
      .state()
      .setAppConfig({ ...page.state().appConfig, notes_ids: [{ id: 'n1', name: 'Note', added_at: 7 }] })
    await page.mount()
    expect(page.state()).toMatchObject({
      workspaceID: 'w1',
      appConfig: {
        supported_languages: [hindi, tamil, detect],
        output_template_formats: [{ ...soap, template_type: 'custom' }],
        notes_ids: [{ id: 'n1', added_at: 7 }],
      },
      userLevelPreferences: {
        input_languages: [tamil],
        output_format_template: [soap],
        consultation_mode: 'consultation',
        model_type: 'lite',
        auto_detect_language: false,
      },
    })
  })

  // `xx` is not among the offered languages, which leaves none, so the first offered one, Hindi,
  // is used. `auto_detect` is offered, and having it selected turns the flag on.
  it.each([
    ['languages that are no longer offered', [{ id: 'xx', name: 'Gone' }], [hindi], false],
    ['automatic detection', [detect], [detect], true],
  ])('handles %s', async (_name, languages, input_languages, auto_detect_language) => {
    const page = await openPage({ config: [{ ...document, selected_preferences: { languages } }] })
    await page.mount()
    expect(page.state().userLevelPreferences).toMatchObject({ input_languages, auto_detect_language })
  })

  // The outer flag wins even when it is false, since `??` only passes over null and undefined.
  // With neither set, `undefined === true` gives false.
  it.each([
    [{ ai_memory_enabled: false, settings: { ai_memory_enabled: true } }, false],
    [{ settings: { ai_memory_enabled: true } }, true],
    [{}, false],
  ])('reads the memory flag from %j', async (fields, enabled) => {
    const page = await openPage({ config: [{ ...document, ...fields }] })
    await page.mount()
    expect(page.state().appConfig.ai_memory_enabled).toBe(enabled)
  })

  it('always sets a language, even without saved preferences', async () => {
    const page = await openPage({ config: [{ ...document, selected_preferences: null }] })
    await page.mount()
    // The hook copies again when the country code changes. The store still holds the very array
    // chosen before the region was set, so India's language replaces it.
    act(() => page.state().setUserRegion({ isIndia: true, country: 'India', countryCode: 'IN' }))
    expect(page.state().userLevelPreferences.input_languages).toEqual([
      { id: 'en-IN', name: 'English (India)' },
    ])
    expect(page.state().appConfig.supported_languages).toEqual([hindi, tamil, detect])

    // Tamil in a new array counts as the doctor's own choice, because the mirror compares arrays
    // by identity. `toBe` checks that the preferences object isn't even replaced.
    const own = { ...page.state().userLevelPreferences, input_languages: [tamil] }
    page.state().setUserLevelPreferences(own)
    const { result } = await page.mount()
    act(() => result.current.fetchSettings())
    expect(page.state().userLevelPreferences).toBe(own)
  })

  it('uses defaults when the configuration can’t be loaded', async () => {
    const page = await openPage({ config: [null], library: [null] })
    await page.mount()
    const { userLevelPreferences, appConfig, userSelectedTemplatesList } = page.state()
    expect(userLevelPreferences.input_languages).toEqual([{ id: 'en-US', name: 'English (United States)' }])
    expect(appConfig.output_template_formats).toEqual([...page.DEFAULT_TEMPLATES])
    expect(userSelectedTemplatesList).toEqual([])
  })

  it('keeps the template that stands in for a removed default when a new one comes first', async () => {
    const [summary, created] = [
      { id: 't2', name: 'Summary' },
      { id: 't3', name: 'Created' },
    ]
    // The saved t1 is not in this library, so the first copy picks t2. At the second, t2 is in use
    // and still in the library, which puts it ahead of the first entry.
    const page = await openPage({ config: [document], library: [[summary]] })
    await page.mount()
    page.state().setUserSelectedTemplatesList([created, summary])
    await page.mount()
    expect(page.state().userLevelPreferences.output_format_template).toMatchObject([summary])
  })

  // An unread library is passed on as null, so the saved t1 isn't checked against the built-in
  // templates that fill an empty list.
  it("keeps the doctor's output template when only the library fails to load", async () => {
    const page = await openPage({ config: [document], library: [null] })
    await page.mount()
    expect(page.state().userLevelPreferences.output_format_template).toEqual([soap])
  })

  it('keeps the configuration when a later read fails', async () => {
    const page = await openPage({ config: [document, null] })
    await page.mount()
    // The second answer is null, but the hook prefers the last configuration that was read over
    // the query's data.
    await act(async () => page.notice())
    await waitFor(() => expect(page.readUserConfig).toHaveBeenCalledTimes(2))
    await act(async () => {})
    expect(page.state().userLevelPreferences.input_languages).toEqual([tamil])
  })
})

describe('ensureServerListsKnown', () => {
  it('retries the reads that failed earlier', async () => {
    const page = await openPage({ config: [null, document], library: [null, [soap]] })
    await page.mount()
    expect(await page.ensureServerListsKnown()).toBe(true)
    expect(page.state().appConfig.notes_ids).toMatchObject([{ id: 'n1' }])
    expect(page.state().userSelectedTemplatesList).toMatchObject([{ id: 't1' }])
    // Everything is known now, so this call returns without reading: the count stays at one read
    // for the mount and one for the retry.
    expect(await page.ensureServerListsKnown()).toBe(true)
    expect(page.readUserConfig).toHaveBeenCalledTimes(2)
  })

  // In the second case both reads succeed, but `{}` has no `map`, so the copy throws and the store
  // is left with defaults, which counts as not known.
  it.each([
    ['the configuration', { config: [null] }],
    ['a configuration of another form', { config: [{ ...document, supported_languages: {} as never }] }],
    ['the library', { config: [document], library: [null] }],
  ])('returns false while %s can’t be loaded', async (_name, answers) => {
    const page = await openPage(answers)
    await page.mount()
    expect(await page.ensureServerListsKnown()).toBe(false)
  })
})
