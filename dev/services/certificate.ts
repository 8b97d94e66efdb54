import { generate } from 'selfsigned'

/** Where the development services write their certificate. Node trusts it through NODE_EXTRA_CA_CERTS. */
export const certificateFile = 'out/services/certificate.pem'

/** A certificate for localhost, generated on each start. TLS clients must be configured to trust it. */
export async function createCertificate(): Promise<{ key: string; cert: string }> {
  const made = await generate([{ name: 'commonName', value: 'localhost' }], {
    keyType: 'ec',
    algorithm: 'sha256',
    extensions: [
      { name: 'basicConstraints', cA: true, critical: true },
      {
        name: 'subjectAltName',
        altNames: [
          { type: 2, value: 'localhost' },
          { type: 7, ip: '127.0.0.1' },
        ],
      },
    ],
  })
  return { key: made.private, cert: made.cert }
}
