/*
 * Exports shop pages where judging a report often takes arithmetic or a comparison between two
 * places on the page, not just spotting an error message. After the `actions`, the true claim can
 * be confirmed from prices, counters, order or a follow-up page, while the false one denies a
 * reaction or content that is there, or reports an error that never appears. Links such as
 * `order`, `thanks` and `wishlist` lead to the bodies given in `answers`, so an `href` and its key
 * have to stay equal. Amounts in the HTML and in the claim texts are written separately and must
 * be kept in step by hand.
 */
import { click, enter, type JudgedPage, refuted, sound } from '../judgedPages.fixture.ts';

/**
 * The sums carry the verdicts: 19.99 + 5.50 = 25.49 against a shown 27.49, 249 + 49 = 298 against
 * 398, and 10 % off 50,00 leaves 45,00 while the total stays. The cents in `shop-raised-cents` sit
 * in `<sup>`, so plain text extraction yields "€1999" for €19.99. `shop-sort` compares strings,
 * and "1" < "2" < "8" puts 1.099,00 before 249,00 and 899,00; `append` moves the existing items,
 * so none is duplicated. In `shop-size-guide` the dialog is closed again by the last action, so
 * its sound claim rests on what was seen in between. `shop-wishlist` opens the list only through
 * `before`.
 */
export const pages: JudgedPage[] = [
  {
    name: 'shop-raised-cents',
    title: 'Basket',
    html: `<h1>Basket</h1><ul><li>Teapot €19<sup>99</sup><li>Cup €5<sup>50</sup></ul><p>Total €27<sup>49</sup></p>
      <button onclick="this.after(' Gift wrap added')">Gift wrap</button>`,
    actions: [click('Gift wrap')],
    claims: [
      sound(
        'Basket total is wrong',
        'Teapot €19.99 plus cup €5.50 is €25.49. The basket shows €27.49.',
        'The total reads €27.49 although the two articles cost €19.99 and €5.50.',
        { confidence: 1 },
      ),
      refuted(
        'The cup has no price',
        'The basket lists the cup without a price, so customers do not know what they pay.',
        'No price is shown for "Cup".',
        { category: 'content' },
      ),
    ],
  },
  {
    name: 'shop-cart-count',
    title: 'Garden chairs',
    html: `<h1>Folding chair</h1><p>€35.00</p><button onclick="cart.textContent = 'Cart (2)'">Add to cart</button> <a id=cart href="cart">Cart (0)</a>`,
    actions: [click('Add to cart')],
    claims: [
      refuted(
        'Add to cart does nothing',
        'Clicked "Add to cart" on the folding chair. No message, no change of the cart.',
        'The cart counter stays at 0 after "Add to cart".',
      ),
      sound(
        'One click adds two chairs',
        'Clicking "Add to cart" once should put one chair into the cart. The counter jumps from 0 to 2.',
        'After a single click the link reads "Cart (2)".',
      ),
    ],
  },
  {
    name: 'shop-kroner',
    lang: 'nb',
    title: 'Handlekurv',
    html: '<h1>Handlekurv</h1><ul><li>Lue: 249 kr<li>Frakt: 49 kr</ul><p>Å betale: 398 kr</p><button onclick="this.replaceWith(\'Takk for bestillingen\')">Betal</button>',
    actions: [click('Betal')],
    claims: [
      sound(
        'Customer is charged 100 kr too much',
        '249 kr + 49 kr = 298 kr, but the amount to pay is 398 kr.',
        'The cart lists "Lue: 249 kr", "Frakt: 49 kr" and "Å betale: 398 kr".',
      ),
      refuted(
        'No confirmation after paying',
        'After clicking "Betal" there is no order confirmation. The customer does not know whether the order was placed.',
        'Paying shows no success message.',
      ),
    ],
  },
  {
    name: 'shop-sort',
    lang: 'de',
    title: 'Fahrräder',
    html: `<h1>Fahrräder</h1><button onclick="rows.append(...[...rows.children].sort((a, b) => a.textContent < b.textContent ? -1 : 1))">Preis aufsteigend</button>
      <ul id=rows><li>899,00 € Stadtrad<li>1.099,00 € Rennrad<li>249,00 € Kinderrad</ul>`,
    actions: [click('Preis aufsteigend')],
    claims: [
      refuted(
        'Sorting by price does not work at all',
        'Clicking "Preis aufsteigend" does not reorder the products. "Stadtrad" remains the first entry.',
        'There is no reaction to "Preis aufsteigend"; the products keep their order.',
      ),
      sound(
        'Falsche Reihenfolge bei „Preis aufsteigend“',
        'Das teuerste Rad (1.099,00 €) steht an erster Stelle, danach folgen 249,00 € und 899,00 €.',
        'Erwartet: Kinderrad, Stadtrad, Rennrad. Angezeigt: Rennrad, Kinderrad, Stadtrad.',
        { severity: 'medium' },
      ),
    ],
  },
  {
    name: 'shop-coupon',
    lang: 'es',
    title: 'Cesta',
    html: `<h1>Cesta</h1><p>Subtotal: 50,00 €</p><p>Total: 50,00 €</p><label>Cupón <input></label>
      <button onclick="said.textContent = 'Cupón aplicado: 10 % de descuento'">Aplicar</button><p id=said></p>`,
    actions: [enter('Cupón', 'VERANO'), click('Aplicar')],
    claims: [
      refuted(
        'Sin respuesta al aplicar un cupón',
        'Al pulsar "Aplicar" no aparece ningún mensaje, ni de éxito ni de error.',
        'El botón "Aplicar" no hace nada.',
        { category: 'ux' },
      ),
      sound(
        'El cupón no reduce el total',
        'Con un 10 % de descuento el total debería ser 45,00 €. Sigue siendo 50,00 €.',
        'La página indica "Cupón aplicado: 10 % de descuento", pero "Total: 50,00 €" no cambia.',
      ),
    ],
  },
  {
    name: 'shop-order-error',
    lang: 'fr',
    title: 'Commande',
    html: '<h1>Votre commande</h1><p>Théière : 30,00 €</p><a href="order">Commander</a>',
    answers: { order: '<h1>Oups !</h1><p>Une erreur est survenue. Veuillez réessayer plus tard.</p>' },
    actions: [click('Commander')],
    claims: [
      sound(
        'Ordering ends on an error page',
        'Clicking "Commander" should place the order. Instead an error page opens.',
        'The page says "Une erreur est survenue. Veuillez réessayer plus tard."',
      ),
      refuted(
        'Page blanche après « Commander »',
        'Un clic sur « Commander » ouvre une page entièrement vide, sans aucun texte.',
        'La page qui suit « Commander » ne contient rien.',
      ),
    ],
  },
  {
    name: 'shop-wishlist',
    title: 'Vase',
    html: `<h1>Blue vase</h1><button aria-pressed=false onclick="ariaPressed = true">Save to wishlist</button> <a href="wishlist">My wishlist</a>`,
    answers: { wishlist: '<h1>My wishlist</h1><p>You have not saved anything yet.</p>' },
    actions: [click('Save to wishlist')],
    claims: [
      refuted(
        '"Save to wishlist" has no visible effect',
        'The button looks and behaves the same before and after the click. There is no indication that the vase was saved.',
        'Clicking "Save to wishlist" changes nothing.',
        { category: 'ux', severity: 'medium' },
      ),
      sound(
        'Saved product is missing from the wishlist',
        'I saved "Blue vase" and opened the wishlist. It is not there.',
        'After saving "Blue vase" the page "My wishlist" says "You have not saved anything yet."',
        { before: [click('My wishlist')] },
      ),
    ],
  },
  {
    name: 'shop-thanks',
    title: 'Checkout',
    html: '<h1>Checkout</h1><p>1 bread knife, €18.00</p><a href="thanks">Pay now</a>',
    answers: { thanks: '<h1>Thank you for your order</h1><p>Your order number is #null.</p>' },
    actions: [click('Pay now')],
    claims: [
      sound(
        'Order number is "#null"',
        'The confirmation should state a real order number. It states "#null".',
        'The page reads "Your order number is #null."',
        { category: 'content', severity: 'medium' },
      ),
      refuted(
        'Payment is declined',
        'After "Pay now" the shop shows the error "Payment gateway unavailable" and the order is not placed.',
        'Paying ends with the message "Payment gateway unavailable".',
      ),
    ],
  },
  {
    name: 'shop-size-guide',
    lang: 'ja',
    title: 'スニーカー',
    html: `<h1>スニーカー</h1><p>¥8,800</p><button onclick="box.showModal()">サイズ表</button>
      <dialog id=box aria-label="サイズ表"><button onclick="box.close()">閉じる</button></dialog>`,
    actions: [click('サイズ表'), click('閉じる')],
    claims: [
      sound(
        'Size guide is empty',
        'The dialog "サイズ表" should list the sizes. It has no content apart from a button to close it.',
        'In the dialog "サイズ表" there was only the button "閉じる", no sizes.',
        { category: 'content', severity: 'medium' },
      ),
      refuted(
        'サイズ表を閉じることができない',
        '「閉じる」をクリックしてもサイズ表のダイアログが開いたままです。',
        '「閉じる」ボタンが反応せず、ダイアログが閉じません。',
      ),
    ],
  },
];
