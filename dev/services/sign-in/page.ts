/**
 * Builds the sign-in page as a single HTML string with its styles inline, so the browser needs no
 * further files. Each doctor becomes a radio button, and the form posts the fields doctor,
 * password and cancel, which interact in index.ts reads by these names. A change to a field name
 * must be made in both places.
 */
interface PageDoctor {
  uuid: string
  salutation: string
  firstName: string
  lastName: string
  workspaceName: string
}

/** The page on which a sample doctor signs in. */
export function signInPage({
  doctors,
  problem,
}: {
  /**
   * If empty, the form is left out and only the heading and the problem remain, as for a sign-in
   * that has ended.
   */
  doctors: readonly PageDoctor[]
  /**
   * Null leaves out the paragraph.
   */
  problem: string | null
}): string {
  // The first doctor is preselected, so typing a password is enough to sign in.
  const choices = doctors.map(
    ({ uuid, salutation, firstName, lastName, workspaceName }, index) => `
      <label class="doctor">
        <input type="radio" name="doctor" value="${uuid}" ${index === 0 ? 'checked' : ''}>
        <span><b>${salutation} ${firstName} ${lastName}</b><small>${workspaceName}</small></span>
      </label>`,
  )
  // The form has no action, so it posts to the interaction URL that the page came from. "Sign in"
  // must stay the first button, because the Enter key presses the first one. The cancel field is
  // sent only when its own button is pressed.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Sign in to NalvoScribe</title>
<style>
  * { box-sizing: border-box }
  body {
    margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 24px;
    background: #f3f6f6; color: #0d1f24; font: 15px/1.5 system-ui, sans-serif;
  }
  main {
    width: min(380px, 100%); padding: 32px; background: #fff; border: 1px solid #dbe3e4; border-radius: 12px;
    box-shadow: 0 1px 2px rgb(13 31 36 / .06);
  }
  h1 { margin: 0 0 4px; font-size: 20px; line-height: 28px }
  p { margin: 0 0 20px; color: #43565c }
  .problem { margin-top: -8px; color: #bf2a2f }
  .doctor {
    display: flex; gap: 12px; align-items: center; margin-bottom: 8px; padding: 10px 14px;
    border: 1px solid #dbe3e4; border-radius: 8px; cursor: pointer;
  }
  .doctor:has(:checked) { border-color: #0b6b72; background: #f0f8f8 }
  .doctor input { accent-color: #0b6b72; margin: 0 }
  small { display: block; color: #5c6f75; font-size: 13px }
  .password { display: block; margin: 16px 0 20px; font-weight: 500 }
  .password input {
    display: block; width: 100%; height: 40px; margin-top: 6px; padding: 0 12px; font: inherit;
    border: 1px solid #82949a; border-radius: 6px;
  }
  button { height: 40px; padding: 0 16px; font: 500 15px system-ui, sans-serif; border-radius: 6px; cursor: pointer }
  .sign-in { width: 100%; border: 0; background: #0b6b72; color: #fff }
  .sign-in:hover { background: #095b61 }
  .cancel { width: 100%; margin-top: 8px; border: 0; background: none; color: #43565c }
  :focus-visible { outline: 2px solid #0b6b72; outline-offset: 2px }
</style>
<main>
  <h1>Sign in to NalvoScribe</h1>
  <p>Sample doctors of the development services.</p>
  ${problem ? `<p class="problem" role="alert">${problem}</p>` : ''}
  ${
    doctors.length
      ? `<form method="post">
      ${choices.join('')}
      <label class="password">Password<input type="password" name="password" placeholder="Any password" autofocus></label>
      <button class="sign-in">Sign in</button>
      <button class="cancel" name="cancel" value="yes">Cancel</button>
    </form>`
      : ''
  }
</main>
</html>`
}
