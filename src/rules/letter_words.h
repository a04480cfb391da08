#pragma once

#include <string_view>

// Who writes letters about money and health, and what they say at work, in many languages, for own_letters.cpp. They
// are compared by rules/spelled_alike.h, as those of page_words.h.
namespace vembra::rules::letter_words {

// clang-format off
// Within a sender's name or address: "Fjordbanken", "praxis-mertens.example".
inline constexpr std::string_view SENDERS =
    // banks, lenders and who collects debts
    "bank|τράπεζα|بنك|مصرف|בנק|银行|銀行|은행|ธนาคาร|बैंक|ngân hàng|ngan hang|pankki|kredit|credit|crédit|crèdit|luotto|sparkasse"
    "|spaar|épargne|ahorro|risparmio|savings|takarék|caisse_|caixa|caja rural|building society|inkasso|incasso"
    "|recouvrement|cobranza|cobranças|recupero crediti|windykac|debt recovery|debt collect|коллект|信用卡|カードセンター|카드사"
    "|hypothek|mortgage|bausparkasse|broker|brokerage|wertpapier|depotbank|vermögen|投資|证券|証券|증권|貸款|贷款"
    // insurers and pension funds
    "|versicher|insur|assuranc|mutuelle|asegur|seguros|assicura|verzeker|zorg_|zorgverz|forsikring|försäkring|vakuut"
    "|ubezpiecz|pojišťov|poisťov|biztosít|asigur|sigorta|страхов|ασφαλ|تأمين|ביטוח|बीमा|ประกัน|bảo hiểm|asuransi|保险|保険|人寿|人壽|生命"
    "|보험|krankenkasse|pensionsk|pension fund|pension scheme|pensions_|pensioen|pensjon|rentenvers|_eläke|emerytaln|nyugdíj|пенсион|συντάξ|年金|연금|养老"
    // offices
    "|finanzamt|steueramt|revenue service|inland revenue|revenue commission|tax office|impôts|impots|finances publiques|tributari|hacienda|entrate|belasting|skatte"
    "|_skat_|skatt|verohallinto|_vero_|urząd skarbowy|podatk|finanční úřad|daňov|adóhat|_anaf_|_vergi|налогов|податков|εφορία"
    "|ingresos|ضرائب|税务|税務|国税|국세|jobcenter|arbeitsagentur|arbeitsamt|sozialamt|familienkasse|wohngeld|france travail|pôle emploi"
    "|_ameli_|cpam|urssaf|seguridad social|seguridad-social|segurança social|seg-social|previdenza|försäkringskass"
    "|arbetsförmedl|arbeidstilsyn|udbetaling|jobcent|benefits|social security|student loan|studiefinan|studentfinan|gelir idare|uitkering|pacientsk|sociální spr|соцзащит"
    "|социальн|社保|社会保険"
    // doctors, hospitals, therapists, laboratories and pharmacies
    "|klinik|clinic|clínica|kliniek|κλινικ|عيادة|מרפאה|诊所|診所|クリニック|클리닉|คลินิก|phòng khám|hospital_|hospitals_|hospitalet|hôpital|ospedal|krankenhaus"
    "|ziekenhuis|sygehus|sykehus|sjukhus|sairaala|szpital|nemocnic|kórház|_spital|sspital|hastane|больниц|лікарн|νοσοκομ|مستشفى"
    "|בית חולים|医院|病院|병원|의원|โรงพยาบาล|अस्पताल|bệnh viện|rumah sakit|praxis|praktijk|arzt_|arztin|ärzte|médecin|medecin|cabinet médical"
    "|médico|medico|medica|médica|_helse_|helsesenter|_hälso|huisarts|lääkär|lækn|läkar|_læge_|_lægerne|_lægehus|lægeklin|speciallæge|legesenter|legekontor|fastlege|lekar|lékař|orvos"
    "|rendelő|przychodni|ordinace|ordinaci|poliklin|поликлин|медцентр|медицин|врач|лікар|ιατρ|طبيب|دكتور|רופא|doktor|doctor"
    "|surgery|medical|health cent|gp practice|vårdcentral|tandvård|sjukvård|vårdgivare|terveysasema|terveyskesk|centre de santé|centro de salud"
    "|egészségközp|sağlık merk|göz merk|体检|健診|内科|外科|歯科|牙科|치과|검진|眼科|皮膚科|dental|dentist|dentaire|dentista|zahn|tandarts|tandlæge"
    "|tandläk|tannlege|hammas|stomatolog|fogász|fogorvos|стомат|οδοντ|diş hek|physio|fisio|fysio|kinési|физиотер"
    "|therap|терап|terapeut|terapia|psycho|psicol|psykolog|психо|ψυχο|心理|심리|radiolog|röntgen|_labor|_labo_|λαβορατ"
    "|лаборатор|_лабор|مختبر|检验|検査|optiker|optician|opticien|óptica|hebamme|sage-femme|midwi|apotheke|apothe|apotek"
    "|apteek|apteekki|pharmac|farmac|aptek|lékárn|lekáreň|gyógyszert|eczane|аптек|φαρμακ|صيدلية|בית מרקחת|药房|薬局|약국"
    "|krankenvers|blood cent|blutspend|pflegedienst|hospice|hospiz|dialys|fertility|kinderwunsch|urolog|kardiolog"
    "|ginekolog|gynäkolog|dermatolog|onkolog|ortoped|orthop";
// As a word of its own.
inline constexpr std::string_view SENDERS_BY_WORD =
    "duo|lånekassen|mudr|nav|kela|nhs|hmrc|irs|dwp|caf|inps|uwv|svb|zus|čssz|vzp|efka|εφκα|ααδε|sgk|cnas|фнс"
    "|сфр|пфр|пфу|aok|dak|barmer|claims|loans|schufa|bafög|csn|cak|cpf|paypal|klarna|revolut|n26";
// What people write about at work, to colleagues and to customers.
inline constexpr std::string_view WORK =
    "project|projekt|projet|proyecto|progetto|projeto|hanke|prosjekt|проект|проєкт|_έργο_|مشروع|项目|專案|プロジェクト|프로젝트|dự án"
    "|meeting|besprechung|réunion|reunión|riunione|reunião|vergader|_møde_|_mødet_|_møte_|_møtet_|_möte_|_mötet_|kokous|spotkani|schůzk|megbeszél|ședinț"
    "|toplantı|совещан|встреч|нарад|συνάντησ|اجتماع|פגישה|会议|開会|会議|打ち合わせ|회의|cuộc họp|workshop|agenda|presentation|präsentation"
    "|présentation|presentación|presentazione|apresentação|prezentac|prezentác|sunum|презентац|παρουσίασ|演示|資料|발표"
    "|offer for|quote for|quotation|angebot|offerte|offre|oferta|offerta|proposta|tilbud|offert|tarjous|nabídk|ajánlat"
    "|teklif|предложени|коммерческ|προσφορ|عرض سعر|הצעת מחיר|报价|見積|견적|tender|ausschreib|appel d'offres|licitac|przetarg"
    "|deadline|frist für|roadmap|release|version|deploy|server|software|api_|website|webseite|site web|sitio web|_sito_"
    "|webbplats|hjemmeside|nettside|strona internet|webov|honlap|web sitesi|сайт|ιστοσελ|网站|サイト|system_|systém|система"
    "|σύστημα|النظام|系统|システム|시스템|customer|kunde_|kunden_|client_|cliente|klient|asiakas|zákazní|ügyfél|müşteri|клиент"
    "|πελάτ|العميل|לקוח|客户|お客様|고객|supplier|lieferant|fournisseur|proveedor|fornitor|fornecedor|leverancier|leverandør"
    "|leverantör|dostawc|dodavatel|beszállít|tedarikçi|поставщик|προμηθευτ|供应商|仕入|our team|unser team|our company"
    "|purchase order|bestellung|commande|pedido|ordine|bestilling|beställning|tilaus|zamówieni|objednávk|megrendel|sipariş"
    "|заказ|παραγγελ|订单|注文|주문|delivery|lieferung|livraison|entrega|consegna|levering|leverans|toimitus|dostaw|dodávk"
    "|szállít|teslimat|доставк|παράδοσ|配送|納品|contract draft|vertragsentwurf|statement of work|scope|requirements"
    "|anforderung|cahier des charges|requisit|vacancy|bewerbung|candidate|kandidat|conference|konferenz|conférence"
    "|conferencia|convegno|kongress|konferenc|конференц|συνέδρι|مؤتمر|כנס|会議室|学会|학회|exhibit|messestand|salon_|fiera";
// What is sent to many.
inline constexpr std::string_view TO_MANY =
    "unsubscribe|newsletter|abmelden|abbestellen|se désabonner|désinscri|désinscription|darse de baja|cancelar suscrip"
    "|disiscri|annulla l'iscriz|cancelar subscri|cancelar a subscri|descadastr|uitschrijv|afmelden|nieuwsbrief|afmeld"
    "|nyhedsbrev|nyhetsbrev|avregistrer|avsluta prenumer|avprenumer|meld deg av|peru tilaus|uutiskirje|wypisz się"
    "|zrezygnuj z sub|odhlásit odběr|odhlásiť odber|leiratkoz|hírlevél|dezabon|abonelikten|aboneliği|bülten|отписат"
    "|рассылк|відписат|розсилк|κατάργηση εγγραφ|διαγραφή από|ενημερωτικό δελτίο|إلغاء الاشتراك|النشرة|להסרה|הסרה מרשימ"
    "|退订|取消订阅|配信停止|メルマガ|수신거부|뉴스레터|hủy đăng ký|berhenti berlangganan|ยกเลิกการรับ";
// Mail of everybody: two people there are no colleagues.
inline constexpr std::string_view EVERYBODYS_MAIL =
    "gmail|googlemail|outlook|hotmail|live|msn|yahoo|ymail|icloud|me|mac|aol|gmx|web|proton|protonmail|pm|tutanota|tuta"
    "|posteo|mailbox|t-online|freenet|arcor|orange|wanadoo|free|laposte|sfr|libero|virgilio|tiscali|alice|terra|uol|bol"
    "|sapo|ziggo|kpnmail|telenet|skynet|bluewin|telia|online|wp|o2|onet|interia|seznam|centrum|azet|freemail|citromail"
    "|mail|yandex|ya|rambler|bk|list|inbox|ukr|abv|in|qq|163|126|sina|foxmail|naver|daum|hanmail|walla|zoho|fastmail|hey"
    "|btinternet|sky|comcast|verizon|att|rediffmail";
// clang-format on

} // namespace vembra::rules::letter_words
