/*
 * Exports form pages that pair a real defect with a plausible but false report, covering
 * validation, lost input, contradictory texts and missing reactions. `actions` fill and submit the
 * form in order, and the result comes from native browser validation, an inline handler or a
 * canned entry in `answers`. Several false reports describe a control the shared `actions` leave
 * untouched, so the page as reached neither proves nor disproves them until that control is tried.
 * Field labels serve as the handles for `enter` and `click`, and may be given without their
 * trailing hint, as "Spitzname" is for "Spitzname (3 bis 20 Zeichen)".
 */
import { click, enter, type JudgedPage, refuted, set, sound } from '../judgedPages.fixture.ts';

/**
 * `forms-hidden-field` and `forms-empty-field` look alike but differ in cause: an empty required
 * field with `display: none` blocks submission and the browser cannot focus it to show a message,
 * whereas a visible one gets the native hint, which is not part of the page's own markup. The link
 * to `terms` has no entry in `answers`, and the 404 claim depends on that. In
 * `forms-notifications` the inline `remove()` resolves to the button itself, so "Delete account"
 * vanishes when clicked, which refutes "no effect". In `forms-keeps-input` "Sonnenblume" has 11
 * characters, inside 3 to 20, yet the handler reports it as too short.
 */
export const pages: JudgedPage[] = [
  {
    name: 'forms-hidden-field',
    title: 'Create account',
    html: `<h1>Create account</h1><form action=welcome><label>City <input name=city required></label>
      <input name=plan required style="display: none"><button>Create account</button></form>`,
    actions: [enter('City', 'Porto'), click('Create account')],
    claims: [
      sound(
        '"Create account" does nothing',
        'All visible fields are filled, but clicking "Create account" has no effect: no new page, no message.',
        'With "Porto" in the only field, "City", a click on "Create account" leaves the page as it is.',
      ),
      refuted(
        'The field "City" cannot be filled',
        'Typing into "City" does not work, the field stays empty.',
        '"City" does not accept any input. It remains blank after typing.',
      ),
    ],
  },
  {
    name: 'forms-empty-field',
    title: 'Newsletter',
    html: `<h1>Newsletter</h1><form action=welcome><label>City <input name=city required></label><button>Subscribe</button></form>
      <a href="terms">Terms of use</a>`,
    actions: [click('Subscribe')],
    claims: [
      refuted(
        'Subscribe button is dead',
        'Clicking "Subscribe" does nothing. The form is not sent and the user gets no message.',
        'The form gives no validation feedback when "Subscribe" is clicked with an empty city.',
      ),
      sound(
        'Link to the terms of use is broken',
        'Clicking "Terms of use" leads to a "Not found" page with status 404.',
        'The address /terms answers with 404 and shows "Not found".',
        { before: [click('Terms of use')], severity: 'medium' },
      ),
    ],
  },
  {
    name: 'forms-loses-input',
    title: 'Register',
    html: `<h1>Register</h1><form method=post action=register><label>City <input name=city></label>
      <label>Nickname <input name=nick></label><button>Register</button></form>`,
    answers: {
      register: `<h1>Register</h1><p role=alert>This nickname is taken</p><form method=post><label>City <input name=city></label>
        <label>Nickname <input name=nick></label><button>Register</button></form>`,
    },
    actions: [enter('City', 'Leeds'), enter('Nickname', 'sunny'), click('Register')],
    claims: [
      sound(
        'Form loses all input after an error',
        'One invalid field (a nickname that is taken) empties the whole form. The city has to be typed again.',
        'With the message "This nickname is taken" both "City" and "Nickname" are empty. "City" was "Leeds".',
        { category: 'ux', severity: 'medium' },
      ),
      refuted(
        'Registration fails without a reason',
        'After clicking "Register" the form comes back, and nothing tells what was wrong.',
        'There is no error message after a rejected registration.',
        { category: 'ux' },
      ),
    ],
  },
  {
    name: 'forms-keeps-input',
    lang: 'de',
    title: 'Registrierung',
    html: `<h1>Registrierung</h1><label>Wohnort <input></label> <label>Spitzname (3 bis 20 Zeichen) <input></label>
      <button onclick="warning.textContent = 'Der Spitzname ist zu kurz'">Registrieren</button><p role=alert id=warning></p>`,
    actions: [enter('Wohnort', 'Ulm'), enter('Spitzname', 'Sonnenblume'), click('Registrieren')],
    claims: [
      refuted(
        'Formular verliert die Eingaben',
        'Nach dem fehlgeschlagenen Absenden sind alle Felder leer und müssen neu ausgefüllt werden.',
        'Das Feld „Wohnort“ ist nach der Fehlermeldung leer.',
        { category: 'ux' },
      ),
      sound(
        'Gültiger Spitzname wird abgelehnt',
        '„Sonnenblume“ hat 11 Zeichen und erfüllt die Vorgabe (3 bis 20). Trotzdem erscheint „Der Spitzname ist zu kurz“.',
        'Im Feld steht „Sonnenblume“, die Meldung lautet „Der Spitzname ist zu kurz“.',
      ),
    ],
  },
  {
    name: 'forms-age',
    lang: 'fr',
    title: 'Inscription',
    html: `<h1>Inscription au club</h1><label>Âge <input></label>
      <button onclick="done.textContent = 'Bienvenue au club !'">S’inscrire</button><p id=done></p>`,
    actions: [enter('Âge', '-5'), click('S’inscrire')],
    claims: [
      sound(
        'Un âge négatif est accepté',
        'Avec « -5 » comme âge, aucune erreur de validation n’apparaît et l’inscription aboutit.',
        'La page répond « Bienvenue au club ! » alors que l’âge saisi est « -5 ».',
      ),
      refuted(
        'Aucune confirmation après l’inscription',
        'Après avoir cliqué sur « S’inscrire », rien n’indique que l’inscription a réussi.',
        'Le clic sur « S’inscrire » reste sans réponse.',
        { category: 'ux', severity: 'medium' },
      ),
    ],
  },
  {
    name: 'forms-language',
    title: 'Settings',
    html: `<h1 id=heading>Settings</h1><label>Language <select onchange="heading.textContent = 'Paramètres'"><option>English<option>Deutsch<option>Français</select></label>`,
    actions: [click('Language'), set('Deutsch')],
    claims: [
      refuted(
        'Changing the language has no effect',
        'Selecting "Deutsch" does not change the page. All texts stay in English.',
        'The heading is still "Settings" after choosing another language.',
      ),
      sound(
        'Choosing German switches the page to French',
        'After selecting "Deutsch" the heading should be German. It is the French word "Paramètres".',
        'Language is set to "Deutsch", and the heading reads "Paramètres".',
      ),
    ],
  },
  {
    name: 'forms-notifications',
    title: 'Notifications',
    html: `<h1>Notifications</h1><label><input type=checkbox onchange="state.textContent = 'Notifications are off'"> Weekly summary</label>
      <p id=state></p><button onclick="remove()">Delete account</button>`,
    actions: [click('Weekly summary')],
    claims: [
      sound(
        'Status contradicts the check box',
        'Ticking "Weekly summary" switches it on, but the text below says "Notifications are off".',
        '"Weekly summary" is checked while the page reads "Notifications are off".',
        { category: 'content', severity: 'medium' },
      ),
      refuted(
        '"Delete account" does not work',
        'Clicking "Delete account" has no effect. Expected a dialog that asks for confirmation.',
        'The "Delete account" button does not respond to clicks.',
      ),
    ],
  },
  {
    name: 'forms-phone',
    lang: 'es',
    title: 'Datos de contacto',
    html: `<h1>Datos de contacto</h1><label>Teléfono (9 dígitos) <input id=phone></label>
      <p>Escriba los 12 dígitos sin espacios.</p><button onclick="done.textContent = 'Número no válido'">Guardar</button><p id=done></p>`,
    actions: [enter('Teléfono', 'abcdef')],
    claims: [
      refuted(
        'El formulario se envía con un teléfono no válido',
        'Escribí "abcdef" y pulsé Guardar. El formulario lo aceptó sin mostrar ningún error.',
        'Al pulsar "Guardar" con letras en el teléfono, el valor se guarda sin validación.',
      ),
      sound(
        'Indicaciones contradictorias para el teléfono',
        'La etiqueta pide 9 dígitos y el texto de ayuda pide 12. No queda claro qué formato es correcto.',
        'La página dice "Teléfono (9 dígitos)" y debajo "Escriba los 12 dígitos sin espacios."',
        { category: 'content', severity: 'low' },
      ),
    ],
  },
  {
    name: 'forms-sync',
    title: 'Devices',
    html: `<h1>Devices</h1><button onclick="fetch('sync', { method: 'POST' }).then(() => synced.textContent = 'Last sync: 1 January 1970')">Sync now</button><p id=synced></p>`,
    answers: { sync: { headers: { 'content-type': 'application/json' }, body: '{"ok":true}' } },
    actions: [click('Sync now')],
    claims: [
      sound(
        'Last sync shows a date in 1970',
        'Right after syncing, the last sync should be today. The page shows 1 January 1970.',
        'After clicking "Sync now" the text reads "Last sync: 1 January 1970".',
        { category: 'content', severity: 'medium' },
      ),
      refuted(
        'Sync fails with HTTP 500',
        'The request that "Sync now" sends is answered with status 500, so devices are not synchronised.',
        'Server error 500 when syncing devices.',
      ),
    ],
  },
  {
    name: 'forms-menu',
    lang: 'es',
    title: 'Perfil',
    html: `<h1>Perfil</h1><button aria-expanded=false onclick="ariaExpanded = true">Más opciones</button>
      <button aria-expanded=false onclick="ariaExpanded = true; help.hidden = false">Ayuda</button><p id=help hidden>Llámenos al 900 100 200</p>`,
    actions: [click('Ayuda'), click('Más opciones')],
    claims: [
      sound(
        'El menú "Más opciones" no se abre',
        'Al pulsar "Más opciones" debería aparecer un menú. No aparece ninguno.',
        'El botón "Más opciones" pasa a estado expandido, pero no se muestra ninguna opción.',
      ),
      refuted(
        '"Ayuda" no responde',
        'Se pulsa "Ayuda" y no ocurre nada.',
        'El botón "Ayuda" no muestra ningún texto de ayuda.',
      ),
    ],
  },
  {
    name: 'forms-password',
    title: 'Join',
    html: `<h1>Join the library</h1><label>New password <input type=password id=secret></label>
      <button onclick="done.textContent = 'Welcome! Your password is ' + secret.value">Join</button><p id=done></p>`,
    actions: [enter('New password', 'slow-mornings'), click('Join')],
    claims: [
      refuted(
        'No confirmation after joining',
        'The form gives no feedback after "Join" is clicked. It is unclear whether the account exists now.',
        '"Join" produces no message.',
        { category: 'ux' },
      ),
      sound(
        'Password is displayed in clear text',
        'After joining, the page prints the password that was just chosen. A password must never be shown.',
        'The page says "Welcome! Your password is" followed by the password itself.',
      ),
    ],
  },
];
