// A stand-in for the ABHA enrolment SDK. After any change, update its digest in web/src/core/settings.ts.
const SAMPLE_OTP = '123456'

// Returns nothing: the outcome arrives through the callbacks. After an error the form stays in
// place, so the user can correct it and submit again.
window.initAbhaApp = ({ containerId, data, onSuccess, onError, onSkipAbha }) => {
  const form = document.createElement('form')
  form.innerHTML = `
    <p>Sample enrolment: nothing is sent anywhere. The OTP is ${SAMPLE_OTP}.</p>
    <label>Name <input name="fln" value="Abha Sample" required /></label>
    <label>Date of birth <input name="dob" value="7/4/1988" /></label>
    <label>Gender <select name="gen"><option>F</option><option>M</option><option>T</option></select></label>
    <label>Mobile <input name="mobile" value="9000000101" /></label>
    <label>OTP <input name="otp" inputmode="numeric" autocomplete="off" /></label>
    <footer><button type="button">Skip</button><button type="submit">Verify</button></footer>`
  form.querySelector('[type=button]').addEventListener('click', () => onSkipAbha())
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    // The OTP is split off here, so the profile passed on holds only the form's other fields: fln,
    // dob, gen and mobile.
    const { otp, ...fields } = Object.fromEntries(new FormData(form))
    // Checked before the OTP, so a missing access token is reported even when the code is wrong
    // too.
    if (!data.accessToken) return onError({ error: 'Sign in before you enrol a patient.' })
    if (otp !== SAMPLE_OTP) return onError({ error: 'The OTP is not correct.' })
    onSuccess({ response: { data: { profile: { ...fields, 'health-ids': ['abha.sample@sample'] } } } })
  })
  // Replaces whatever the container held, so a repeated call shows one fresh form.
  document.getElementById(containerId).replaceChildren(form)
}
