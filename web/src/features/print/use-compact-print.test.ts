import { act, renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { connectStandIns } from '@/core/stand-ins.testing'
import { useAppStore } from '@/core/store'
import { getSDK } from '@/features/recording/engine'
import { useCompactPrint } from '.'

it('rolls back only its own key when the write fails', async () => {
  const server = await connectStandIns()
  server.fail({ method: 'PUT', path: '/config/', status: 500 })
  const { result } = renderHook(useCompactPrint)
  const notes_ids = [{ id: 'n1', name: 'Added meanwhile' }]
  await act(async () => {
    // Not awaited yet, so that the test can see the early store change and alter another key while
    // the write is pending.
    const saving = result.current.updateCompactPrint(true)
    const { appConfig, setAppConfig } = useAppStore.getState()
    expect(appConfig.print_compact).toBe(true)
    setAppConfig({ ...appConfig, notes_ids })
    await saving
  })
  expect(useAppStore.getState().appConfig).toMatchObject({ print_compact: false, notes_ids })
})

it('keeps the last of two choices when the first is slow to arrive', async () => {
  const server = await connectStandIns()
  // Only the first write is delayed. Sent in parallel, it would land after the second and leave
  // true on the server; the queue in savePrintConfig makes the second wait.
  server.fail({ method: 'PUT', path: '/config/', delayMs: 100, times: 1 })
  // The settings were closed and opened again meanwhile.
  const choices = [true, false].map((isCompact) =>
    renderHook(useCompactPrint).result.current.updateCompactPrint(isCompact),
  )
  await act(() => Promise.all(choices))
  const { data } = await getSDK().sessions.getConfig()
  expect(data).toMatchObject({ print_compact: false })
})
