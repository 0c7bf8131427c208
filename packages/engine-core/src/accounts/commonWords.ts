// What most people say about an app and about signing in. Nobody tells anything secret by these words, and whoever has to
// understand a sentence needs them. A language is a row; endings are left out.

const ENGLISH = `a about above accept access accessible account across act action actual add address admin administrator after
again against ago all allow almost alone along already also always am an and android another any anybody anymore anyone
anything app appear application approve are area around as ask assign at author available away back bad bar basket be because
been before begin behind being below best better between big bill board book booking both bottom box branch break broken
browse browser bug build but button buy by calendar call can cancel cannot card cart case category change chart chat cheap
check checkout choose chrome clear click close code colleague come comment compare complete confirm contact content continue
copy correct cost could count crash create credential csv currency current customer daily dark dashboard data date day default
delete demo desktop detail device did difference different direction discount display do does doesn don done down download
drag drop due each edit editor eight either else email empty end english enough enter entry env environment error even ever
every everybody everyone everything exact example excel export facebook fail fast fault feature few field file fill filter
find fine firefox first five fix flicker flow follow footer for forgot form four french friday friend from full gallery german
get give go good google got grid group guest had happen has have haven he header hello help her here hers hi hide him his home
hotel hour how i icon if image import important in inbox info input inside instead into invalid invite invoice iphone is isn
issue it item its just keep kept key keyboard know label language large last late later latest layout least leave left less
let light like link list little live ll load local log login logout long look lot mail main make manager many map mark
mastercard match may maybe me mean member menu message method might minute mobile modal mode monday month more morning most
move much must my name need negative never new news newsletter next nice nine no nobody none nor not note nothing notification
now number numeric of off offer office often ok okay old on once one online only open option or order other our out outside
over overview own owner page panel part pass password past paste pay payment paypal pdf people per permission person phone
photo pick picture place plan please point popup portal possible post press price print private problem product production
profile project public purpose put quantity question quick quite re reach read ready really reason receive recent refund
refuse register reject release reload remember remove rename reply report request reserve reset rest result return review
right role room row run safari same sample saturday save saw say screen scroll search second section see seem select sell send
sender server service session set setting setup seven several shall share she ship shipping shop should show side sidebar sign
simple since single site six size slow small smoke so some somebody someone something soon sorry sort spanish spinner staff
staging standard start state status stay step still stock stop store stuff such sunday support sure switch system tab table
tablet take talk task team tell ten test text than thank that the their them then there these they thing think this those
though three through thursday ticket till time title to today together toggle tomorrow too tool tooltip top total track
translate try tuesday turn twice two type under undo until up update upload url us use user usual valid value ve verify
version very view viewer visa visible visit visitor voucher wait want warn warning was way we web website wednesday week
welcome well went were what when where whether which while who whole whose why widget will window wish with within without won
word work world would write wrong year yes yesterday yet you your zero`;

const GERMAN = `ab abbrechen aber abgelehnt abgewiesen abmelden abteilung acht achtung adresse akzeptieren alle allem alles
als also alt am an änder andere anderen anderes ändern änderung anfang angebot angemeldet angezeigt anhang anlage anlegen
anleitung anmelden anmeldung anschauen anschließend ansehen ansicht anzeige anzeigen app artikel auch auf aufgabe aufrufen aus
ausfüllen ausgeben aussehen auswahl auswählen auszug bald bei beide beim bekommen benutzen benutzer bereich bereits bericht
besser bestellen besteller bestellung bestimmt besucher betrag betreff bezahlen bild bin bis bist bitte bleiben brauchen
buchen buchung button chef da dabei dafür daheim damit danach dann daran darf darin das dass datei daten datum dazu dein dem
den denn der des deutsch dich die dienstag dies diese dieser dieses dir doch donnerstag dort drei dritte drucken drücken du
durch dürfen editor eigentlich ein eine einem einen einer eines einfach eingeben einkauf einladung einloggen einmal
einstellung eintrag eintragen einzeln email ende englisch entweder er ergebnis erscheinen erscheint ersetzen erst erste ersten
erster es etwas euch euer euro fall falls falsch farbe fehler fehlt feld fenster fertig filter finden firma formular frage
frau freitag führen funktion funktionieren für ganz gast geben gehen gehört geht genau gerade gern gesamt gespeichert gestern
gibt gleich größe gültig gut gute habe haben hallo halt handy hast hat hätte heißen herr herunterladen heute hier hilfe hin
hinter hinzufügen hochladen ich ihm ihn ihr ihre im immer in ins ist ja jede jeder jedes jemand jetzt kalender kann kannst
kaputt karte kasse kaufen kein keine klappt klicken knopf kollege kollegin kommen können konto kontrollieren korb kosten kunde
kundin kurz lade lang lange lassen laufen läuft leer legen leider leiste letzte letzten leute liefern link liste löschen
löscht mach machen mal man mehr mein meine melden meldet meldung menü mich mir mit mitarbeiter mittag mittwoch möglich monat
montag morgen muss müssen nach nachher nachricht nächste nachts name natürlich neben nehmen nein neu neue neuer neues nicht
nichts nie niemand noch nochmal normal nummer nun nur nutzer ob oben obwohl oder öffnen ohne ordner ordnung ort paar passieren
passwort person plan platz portal preis pro probieren problem produkt profil projekt prüfen prüft punkt rabatt raus rechnung
rechts registrieren reihe richtig rolle rückgabe sache sagen samstag schau schauen schicken schlecht schließen schon schreib
schreiben schritt sehen sehr sein seine seit seite seiten selbe selbst setzen sich sicher sie sieht sind so sofort sogar soll
sollen sollte sonntag sonst sortieren spalte später speicher speichern sprache stand starten startseite stehen steht stelle
stellen steuer stimmen stornieren suche suchen summe tabelle tag tastatur tasten team teil termin test testen text tippen
titel tun über übersicht überweisung uhr um und ungültig uns unser unten unter urlaub vergessen vergleichen verkauf
verschicken verschieben verschwinden version versuchen vertrag verweigern viel viele vielleicht vier vom von vor vorher
vorname vorschau wann war waren warenkorb warten warum was wechseln weg wegen weil weise weiter welche welcher wenig wenn wer
werden wert wichtig wie wieder will willst wir wird wirklich wissen wo woche wohl wollen worden wort wurde würde zahl zahlen
zahlung zehn zeichen zeigen zeigt zeile zeit ziehen zimmer zu zuerst zum zur zurück zusammen zwei zweimal zweite zwischen`;

const FRENCH = `à abonnement accepter accès accueil achat acheter administrateur adresse affiche affiché afficher agenda ai
aide ainsi ajouter allemand aller alors ami an anglais annuler ans aperçu appareil appel appelé appeler appli application
apprendre après arriver article as assez au aucun aujourd aussi autre aux avais avait avant avec avez avoir avons bas beau
beaucoup besoin bien bloquer boîte bon bonjour bonne bouger bouton bug ça carte case ce cela celle celui cependant ces cet
cette ceux chambre changer chaque chef chercher chez chiffre choisir chose ci cinq clic client cliquer cliquez code collègue
colonne combien commande commander comme commencer comment comparer compte confirmer connecter connexion contenu contre
contrôler copie corriger couleur coupon cours créer dans date de début déjà demain demander dernier derrière des deux devant
devoir différent dimanche dire direction disponible dit dix doit donc donner dont du durée échoué échouer écran écrire éditeur
effacer elle elles email employé en encore enfin enregistrer ensemble ensuite entre entreprise entrer envoi envoyer équipe
erreur erroné es espace essai essayer est et étaient était étape être eu eux exemple facture facturer faire fait faut fenêtre
fermer fiche fichier filtre fin finir fois fonction fonctionner formulaire français france gauche gens gérer grand gris gros
groupe haut heure hier hors ici identifiant il ils image important impossible imprimer informations inscription inscrire
instant invité jamais je jeudi jointe jour journée jusque juste la là laisser langue le les leur libre lien ligne lire liste
livraison livre livrer logiciel loin long lorsque lui lundi ma madame magasin maintenant mais maison mal marche mardi mauvais
me même menu merci mercredi mes message mettre mieux mis modifier moi moins mois moment mon monsieur montant montrer mot ne ni
nom nombre nommé nommer non normal normalement nos note notre nous nouveau nouvelle nuit numéro on onglet ont or ou où oublié
oublier oui ouvrir page paiement panier par parce parfois parler partie partir partout pas passe passer payer pendant personne
petit peu peut peux photo pièce place plaît plan plus plusieurs point porte possible pour pourquoi pouvoir premier première
prendre près presque prix problème prochain produire produit profil projet propre puis quand quatre que quel quelle quelque
question qui quoi rapport réception recevoir recherche recommencer refaire refais refusé refuser regarder remise remplir
rendre renvoyer réserver responsable rester résultat retour réussir rien rôle sa sais samedi sans sauf savoir se second
semaine sept sera ses seul seulement si signaler site six soit solde son sont sous souvent suis suite suivant supprimer sur
sûr système ta table tableau tableur tâche tard tarif te tel temps tenter tes test tester texte titre toi ton tôt toujours
tourner tout toute toutes très tri trier trois trop trouver tu type un une utilisateur utiliser valide valider vendre vendredi
venir vérifier vers veux vide vie visiteur vite voici voilà voir vont vos votre vouloir vous vrai vraiment vue`;

const SPANISH = `a abajo abrir acceder acceso aceptar además administrador ahí ahora al alemán algo alguien algún alguno allí
almacén antes añadir aparecer apartado aplicación aquí archivo arriba artículo así asigna asignar aun aunque ayer ayuda bajo
bien bolsa borrar botón buen bueno buscar cada caja calendario cambiar campo cancelar carrito casa casi caso cerrar cesta
cinco cita clic cliente código color columna comentario como cómo compañero comparar completar compra comprar comprobar
comprueba con conectar confirmar contra copia correcto correo cosa crear cual cuál cuando cuánto cuatro cuenta cupón da dar
dato de debajo deber decir dejar del delante demás demasiado dentro derecha descargar descuento desde después detrás día dice
dinero dirección distinto domingo donde dónde dos duplicar durante editar editor ejemplo el él elegir eliminar ella ellos
empleado en encima encontrar entonces entra entrar entre enviar envío equipo era eres error es esa ese eso español esta está
estado estamos están estar este esto estoy etapa euros existe explicar factura falla fallar fallo falta fecha ficha fila
filtrar filtro fin formulario foto función funciona funcionar general gente gracias gráfico gran grande grupo guardar ha haber
había hace hacer hacia haciendo han has hasta hay haz he hoja hola hora hoy icono idioma igual imagen importe imprimir informe
inglés inicia inicio intentar inválido invitado ir izquierda jefe jueves juntos la lado las le leer lento les letra libre
limpiar línea lista listado listar llamado llamar llegar lleno llevar lo los luego lugar lunes mal mandar manera mañana marca
martes más me medio mejor menos mensaje menú mes mesa mi mientras miércoles minuto mío mirar mis mismo modo momento mostrar
mover móvil mucho muy nada nadie necesitar negocio ni ningún ninguno no noche nombre nos nosotros noticia nuestro nueva nuevo
número nunca o obtener ocho ojo olvidado olvidar opción orden ordenar os otra otro pagar página pago palabra panel pantalla
para parar parece parte pasa pasar paso pedido pedir pequeño perdón perfil pero persona pestaña plan poco poder poner por
porque portal posible precio pregunta primer primero privado probar problema producto pronto proyecto prueba público puede
puedes puerta pues puesto punto que qué quedar querer quien quién quiero quitar quizás recargar rechazado rechazar recibir
registrar registro repetir reserva reservar resultado revisa revisar rol sábado saber sacar salir se sea seguir segundo seis
semana señor señora ser servicio sesión si sí siempre siete sigue siguiente sin sino sistema sitio sobre solo sólo somos son
soy su subir suma sus tabla también tan tanto tarde tarea tarjeta te tema tener tercer texto tiempo tienda tiene tienes tipo
título toda todavía todo tomar total trabajo traer tras tres tu tú un una único uno unos usar uso usted vale válido valor
varios veces vender venir ventana ver verdad versión vez vida viernes visitante vista volver vosotros y ya yo`;

const WORDS = new Set([ENGLISH, GERMAN, FRENCH, SPANISH].flatMap(words => words.split(/\s+/)));
/** What is taken off, and what the listed form may have in its place. */
const ENDINGS = 'ing ed er es ly en em et st te ez ée é ar ado as os an s d e t r n a y o'.split(' ');
const LISTED = ['', 'e', 'en', 'er', 'ar', 'ir'];

/** "add-on" is one when its parts are, and so is a number. */
export const isCommonWord = (word: string): boolean =>
  (word.toLowerCase().match(/\p{L}+/gu) ?? []).every(isCommon);

/** Also the "t" of "can't" */
const isCommon = (word: string): boolean =>
  word.length === 1 ||
  WORDS.has(word) ||
  ENDINGS.some(ending => {
    const stem = word.endsWith(ending) ? word.slice(0, -ending.length) : '';
    return stem.length > 2 && LISTED.some(listed => WORDS.has(stem + listed));
  });
