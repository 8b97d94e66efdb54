import { execFile } from 'node:child_process'
import type { HostEnvironment } from '../environment.ts'

/**
 * A packaged host only starts a helper that has the same signer as itself. Development builds are unsigned and skip the
 * check. Asynchronous, because the signing tools are slow.
 */
export async function verifyMacHelperSigner(
  { platform, packaged }: HostEnvironment,
  helperPath: string,
): Promise<boolean> {
  if (platform !== 'darwin' || !packaged) return true
  const [host, helper, intact] = await Promise.all([
    readMacTeamIdentifier(process.execPath),
    readMacTeamIdentifier(helperPath),
    // The signer's identity is still readable from a file that was modified after signing
    run('codesign', ['--verify', helperPath]),
  ])
  const details = { hostPath: process.execPath, helperPath, host, helper }
  if (!host || !helper) console.error('Failed to verify helper signature: missing TeamIdentifier', details)
  else if (host !== helper) console.error('Blocked helper launch: signer mismatch', { host, helper })
  else if (!intact.ok) console.error('Blocked helper launch: signature is broken', { helperPath })
  else return true
  return false
}

async function readMacTeamIdentifier(path: string): Promise<string | null> {
  const { ok, output } = await run('codesign', ['-dv', '--verbose=4', path])
  const team = ok ? /^TeamIdentifier=(.*)$/m.exec(output)?.[1]?.trim() : null
  return team && team !== 'not set' ? team : null
}

export async function verifyWindowsHelperSigner(
  { platform, packaged }: HostEnvironment,
  helperPath: string,
): Promise<boolean> {
  if (platform !== 'win32' || !packaged) return true
  const [host, helper] = await Promise.all([
    readWindowsSignerThumbprint(process.execPath),
    readWindowsSignerThumbprint(helperPath),
  ])
  const details = { hostPath: process.execPath, helperPath, host, helper }
  if (!host || !helper) console.error('failed signer verification: missing signer thumbprint', details)
  else if (host !== helper) console.error('blocked helper launch: signer mismatch', { host, helper })
  else return true
  return false
}

/** Null if the file is unsigned, or was modified after signing. */
async function readWindowsSignerThumbprint(path: string): Promise<string | null> {
  const script = [
    `$signature = Get-AuthenticodeSignature -LiteralPath ${quoted(path)}`,
    "if ($signature.Status -eq 'HashMismatch') { exit 4 }",
    'if (-not $signature.SignerCertificate) { exit 3 }',
    '$signature.SignerCertificate.Thumbprint',
  ].join('; ')
  const { ok, stdout } = await run('powershell', ['-NoProfile', '-NonInteractive', '-Command', script], 5000)
  return (ok && stdout.trim().toUpperCase()) || null
}

/** PowerShell treats typographic quotes as plain quotes. */
const quoted = (text: string) => `'${text.replaceAll(/['\u2018-\u201b]/g, '$&$&')}'`

function run(tool: string, args: string[], timeout = 0) {
  return new Promise<{ ok: boolean; stdout: string; output: string }>((done) =>
    execFile(tool, args, { encoding: 'utf8', windowsHide: true, timeout }, (error, stdout, stderr) =>
      done({ ok: !error, stdout, output: `${stdout}\n${stderr}` }),
    ),
  )
}
