import '../whatsapp.testing'
import { screen, within } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, it } from 'vitest'
import { connectStandIns, renderPage } from '@/core/stand-ins.testing'
import { IntegrationsPage } from '.'

const card = async (name: string) => within(await screen.findByRole('listitem', { name }))

it('retries a failed list request, then toggles and searches its cards', async () => {
  const server = await connectStandIns()
  // The HTTP status is 200 and only the body says 500, so this also proves that the body's status
  // wins. It fails once, so the retry succeeds.
  server.fail({ path: '/integrations', status: 200, body: { status_code: 500 }, times: 1 })
  renderPage(<IntegrationsPage />, '/integrations?tab=emr')
  await userEvent.click(await screen.findByText('Try again'))
  await userEvent.click((await card('Sample Practice Manager')).getByText('Enable'))
  await (await card('Sample Practice Manager')).findByText('Disable')
  // Capitals show that the search ignores case. The one button left proves that the other cards
  // are gone.
  await userEvent.type(screen.getByLabelText('Search integrations...'), 'HOSP')
  expect(screen.getAllByRole('button').map((button) => button.textContent)).toEqual(['Contact Support'])
})

it('opens the linking dialog once when the settings asked for it', async () => {
  await connectStandIns()
  sessionStorage.setItem('open_whatsapp_setup', 'true')
  renderPage(<IntegrationsPage />)
  await screen.findByRole('dialog', { name: 'Connect WhatsApp' })
  // With the flag gone, a later visit won't open the dialog again.
  expect(sessionStorage.getItem('open_whatsapp_setup')).toBeNull()
})
