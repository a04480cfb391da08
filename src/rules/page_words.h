#pragma once

#include <string_view>

// What pages say, in many languages, for own_affairs.cpp. Words stand there as they begin; one with "_" behind it ends
// there, too. They are compared by rules/spelled_alike.h, so that most of Latin or Greek origin stand there once.
namespace vembra::rules::page_words {

// clang-format off
// What a page offers to whoever is signed in.
inline constexpr std::string_view LOG_OUT =
    "log out|logout|log-out|log off|logoff|sign out|signout|sign off|sign and lock|abmelden|ausloggen|déconnexion"
    "|se déconnecter|me déconnecter|cerrar sesión|cerrar la sesión|salir|desconectar|desconectarse|tancar sessió"
    "|tancar la sessió|tanca la sessió|surt|pechar sesión|saioa itxi|irten|sair|terminar sessão|encerrar sessão|esci"
    "|disconnetti|disconnettiti|uitloggen|afmelden|log ud|log af|logg ut|logg av|logga ut|logga av|kirjaudu ulos"
    "|skrá út|útskráning|wyloguj|wyloguj się|odhlásit|odhlásit se|odhlásiť sa|odhlášení|odhlásenie|kijelentkezés"
    "|kilépés|deconectare|delogare|ieșire|çıkış|çıkış yap|güvenli çıkış|oturumu kapat|выход|выйти|вихід|выхад|выйсці"
    "|изход|излез|odjava|odjavi se|αποσύνδεση|έξοδος|atsijungti|iziet|izrakstīties|logi välja|välju|تسجيل الخروج"
    "|تسجيل خروج|خروج|התנתק|התנתקות|יציאה|लॉग आउट|लॉगआउट|लॉग आउट करें|साइन आउट|লগ আউট|লগআউট|வெளியேறு|ออกจากระบบ"
    "|đăng xuất|thoát|keluar|log keluar|mag-log out|ondoka|გასვლა|ելք|шығу|退出|退出登录|退出登錄|安全退出|登出|注销|註銷|ログアウト|サインアウト"
    "|로그아웃";
inline constexpr std::string_view GREETINGS =
    "hi|hello|hey|hola|olá|ciao|salut|bonjour|bonsoir|moin|guten tag|guten morgen|guten abend|god dag|goddag|ahoj"
    "|dobrý den|cześć|witaj|dzień dobry|merhaba|hoş geldiniz|szia|üdvözöljük|bună|bună ziua|bun venit|привет"
    "|здравствуйте|добро пожаловать|вітаємо|γεια σου|καλώς ήρθατε|καλωσήρθες|zdravo|pozdrav|dobrodošli|sveiki|labas"
    "|tere tulemast|مرحبا|أهلاً|שלום|नमस्ते|สวัสดี|xin chào|halo|jambo|kia ora|welcome|welcome back|willkommen"
    "|willkommen zurück|bienvenue|bienvenido|bienvenida|bem-vindo|bem-vinda|benvenuto|benvenuta|welkom|velkommen"
    "|välkommen|tervetuloa|vitajte|vítejte|good morning|good afternoon|good evening|logged in as|signed in as"
    "|inloggad som|angemeldet als";
// In titles.
inline constexpr std::string_view MINE =
    "my|mein|meine|mon|ma|mes|mis|meu|meus|minha|minhas|il mio|la mia|i miei|le mie|els meus|min|mine|mina|mitt|minu"
    "|moj|moje|můj|mano|mans|mana|manas|mani|oma|omat|benim|моя|моё|שלי|मेरी|मेरा|मेरे|saya|your|dein|deine|ihr|ihre"
    "|votre|vos|tu|tus|seu|sua|jouw|uw|din|dit|dina|dine|twój|twoje|twoja|váš|vaše";
inline constexpr std::string_view BALANCES =
    "balance|available|kontostand|saldo|guthaben|verfügbar|solde|disponible|disponibles|disponibile|disponível"
    "|liquidités|beschikbaar|til rådighed|disponibelt|tillgängligt|käytettävissä|dostępne|środki|zůstatek|zostatok"
    "|k dispozici|egyenleg|sold|bakiye|kullanılabilir|raspoloživo|stanje|остаток|баланс|доступно|залишок|салдо"
    "|наличност|υπόλοιπο|likutis|atlikums|pieejams|jääk|الرصيد|رصيد|יתרה|موجودی|शेष|ยอดเงิน|คงเหลือ|số dư|余额|餘額|可用|残高"
    "|잔액|잔고|总资产|總資產";
// What people have at banks, insurers and offices.
inline constexpr std::string_view SAVINGS =
    "current account|joint account|girokonto|tagesgeld|sparbuch|kontostand|cuenta nómina|ahorro|betaalrekening"
    "|spaarrekening|opsparing|sparing_|käyttötili|rachunek|folyószámla|megtakarít|cont curent|vadesiz|norēķinu"
    "|накопительн|разплащателн|الحساب الجاري|التوفير|बचत|tiết kiệm|tabungan|定期|普通預金|口座|통장|계좌|credit card|kreditkarte"
    "|tarjeta|银行卡|overdraft|overdrawn|депозиты_|säästöt_|portfolio|portefeuille|portföy|cartera|portafoglio|портфел"
    "|depot_|depotwert|holdings|positions_|aktier|osakke|aktien|azioni|aandelen|részvény|acțiuni|hisse_|μετοχ"
    "|værdipapir|värdepapper|etf_|btc_|bitcoin|比特币|비트코인|持仓|持有|保有|assets_|funds_|fonds_|fondos|fondi_|fundusz"
    "|investering|inversion|vermögen|patrimoni|net worth|净值|資産|资产|자산|depå_|investm|investim|investid|investir|401k"
    "|pension pot";
inline constexpr std::string_view LOANS =
    "loan_|loans_|mortgage|apr_|darlehen|kredit|prêt_|emprunt|préstamo|empréstimo|prestito|mutuo_|hipotec|ипотек"
    "|lening|lånet|bolån|boliglån|laina_|lainat|úvěr|půjčk|pożyczk|hitel_|kölcsön|împrumut|posojil|zajam|paskol"
    "|aizdevum|δάνειο|قرض|تمويل|הלוואה|הלוואות|משכנתא|ऋण|लोन|สินเชื่อ|khoản vay|dư nợ|pinjaman|贷款|ローン|대출|borrow"
    "|instalment|mensualité|ratenplan|nächste rate|nächster termin|raty_|splátk|taksit|القسط|afdrag|avbetal|avdrag"
    "|kredi_|arrears|kredisi|student loan|studielån|studienkredit|bafög|finanziament|financement|finansman|рассрочк"
    "|avans_|foreclos|past due|principal balance|kamatn|lånebeløp|ditt lån|mit lån|займы_|заём_|микрозайм|позики_"
    "|позика_|törlesztőr|részletfiz";
inline constexpr std::string_view DEBTS =
    "debts|schulden|schuldet|dettes|deuda|dívida|skuld_|gjeld_|restgjeld|velat_|dluh|dlužn|dugovanj|задолж|adósság"
    "|datorii|borcu|borç_|οφειλ|חוב_|कर्ज|หนี้|hutang|欠款|借金|creditor|gläubiger|créancier|acreedor|schuldeiser"
    "|wierzyciel|věřitel|hitelező|взыска|стягнен|inkasso|mahnkosten|overdue|rückstand|achterstand|kronofogd|namsmann"
    "|deurwaarder|huissier|gerichtsvollz|icra_|komornik|executare|court date|familiengericht|tribunal|juzgado|domstol"
    "|soud_|bíróság|судебн|mahkeme|محكمة|בית משפט|tòa án|法院|裁判所|법원|defendant|plaintiff|beklagte|pozwan|žalovan"
    "|unterhalt_|custody|sorgerecht|scheidung|divorc|insolven|missed payment|you owe|owes you|are owed|doit à|te debe"
    "|settle up|wer schuldet|hvem skylder|quién debe|chi deve|qui doit|kto komu|attorney|lawyer|anwält|advokat|abogad"
    "|avvocat|ügyvéd|avukat|δικηγόρ|محامي|律师|弁護士|변호사|succession_|nachlass|inheritance|výživné|separazione|separation_"
    "|gebühr und zinsen|vaterschaft|paternity|väterlich|hauptforderung|hovedstol|erbschaft|héritage|herencia|eredità"
    "|spadek_|dědictv|наследств|restgæld|court hearing|next hearing|skuld hos|owes_|gets back|離婚|養育費|离婚|抚养费|이혼|양육비"
    "|exekuce_|exekutor|végrehajtó|długi_|długów|zadłuż|приставы|приставам|beitragsrück|mietrück|zahlungsrück|опомен"
    "|утуж|извршитељ|judicial|боргу_|борги_|sądu_|jugendamt|jeugdzorg|child protection|ti deve|je schuldig"
    "|skylder dig|skylder deg|skyldig dig|sinulle velkaa|jest ci win|ti dluží|tartozik_|îți dator|sana borçlu"
    "|должен тебе|σου χρωστ|مدين لك|חייב לך|欠你|갚을|nợ bạn|उधार|amtsgericht|landgericht|rechtbank|tingret|byret_"
    "|tingsrätt|käräjä|sąd rejon|járásbír|judecăt|районный суд|решение суда|δικαστήρ|ศาล|अदालत|recouvrement|cobrança"
    "|windykac|vymáhán|követelés_|recuperare crean|تحصيل ديون|גביית|催收|債務|채무|đòi nợ|debt collection|te deve_|te doit_";
inline constexpr std::string_view INSURANCE =
    "insured|insurance|policyholder|policies|premium_|deductible|versicher|haftpflicht|selbstbehalt|selbstbeteilig"
    "|schaden_|assurance|assuré|sinistre|siniestro|sinistro|póliza|apólice|assicur|verzeker|eigen risico|polis_"
    "|polisen|forsikring|försäkring|skade_|skader_|egenandel|selvrisiko|självrisk|vakuut|kindlustus|ubezpiecz|szkoda"
    "|szkody|poisten|biztosít|asigurar|sigorta|страхов|осигур|застрах|draudim|apdrošin|zavarov|تأمين|ביטוח|बीमा"
    "|ประกัน|bảo hiểm|asuransi|klaim_|保险|保單|保険|보험|医保|报销|claims_|reimburse|rembours|erstattung|reembolso|rimborso"
    "|vergoeding|pojistn|pojišťovn|policy number|your policy|seguros_|mi seguro|seguro de|seguro médico|nr polisy"
    "|ασφάλιση|ασφαλιστ|المطالبات|وثيقة ال|schadensmeld|schadeclaim|skadean|skademeld|vahinkoilm|kárbejel"
    "|dosar de dau|hasar dosy|αποζημ|مطالبة|תביעה|理赔|bồi thường|เคลม";
inline constexpr std::string_view TAXES_AND_BENEFITS =
    "income tax|tax return|tax refund|taxable|refund_|finanzamt|impôt|prélèvement|impuesto|hacienda|irpf|imposte"
    "|belasting|aangifte|toeslag|årsopgørelse|skattemelding|skatten|restskatt|deklaration|verotus|podatek|porez|daňov"
    "|adóbeval|impozit|vergi_|φορολογ|mokesč|nodokļ|ضريب|מס הכנסה|आयकर|ภาษี|thuế thu|pajak|確定申告|个税|纳税|세금|연말정산|payslip"
    "|lohnzettel|gehaltsabrechnung|entgeltabrechnung|bulletin de paie|busta paga|loonstrook|lønseddel|lønnsslipp"
    "|lönespec|benefit_|benefits_|universal credit|sygedag|sygemeldt|sykemeld|sykmeld|sykepenger|sjukskriv"
    "|sjukpenning|arbeitslosengeld|bürgergeld|krankengeld|krankschreib|arbeitsunfähig|arbeidsongeschikt"
    "|arrêt de travail|elterngeld|kindergeld|wohngeld|sick pay|sick leave|prestación|subsidio|uitkering|dagpenge"
    "|toimeentulo|zasiłek|dávk|пособи|unemployment|retraite|eläke|emerytur|důchod|dôchod|nyugdíj|emeklilik|пенси"
    "|mirovin|pokojnin|معاش|年金|연금|养老|altersrente|rentenvers|pflegegeld|pflegegrad|rentenkasse|rentenauskunft"
    "|social security|sozialamt|jobcenter|retire|401(k)|roth ira|assegno|ruhestand|jubilac|reforma_|familienkasse"
    "|försäkringskass|social benefits|стипенд|alg ii|налогов|налоги_|einkommensteuer|lohnsteuer|steuererkl"
    "|steuerbesch|steuerjahr|steuernummer|steuern_|daň z|συνταξιοδ|prime d'activité|mes droits|allocations"
    "|dichiarazione dei red|declaração de irs|selvangiv|veroilm|zeznanie pod|declarație fisc|דוח מס|报税|종합소득세"
    "|quyết toán";
inline constexpr std::string_view MOVING_MONEY =
    "transfer|überweis|virement|bonifico|overboek|overførsel|overføring|tilisiirto|przelew|převod|utalás|virament"
    "|havale|перевод|переказ|μεταφορά|تحويل|העבר|โอน|chuyển khoản|转账|轉賬|振込|이체|payment|zahlungen|paiement|pagos_"
    "|pagamento|betaling|betalning|maksut_|platby|fizetés|ödeme|платеж|платіж|πληρωμ|دفع|支付|支払|결제|withdraw|deposit_"
    "|statement_|kontoauszug|umsätze_|relevé|movimientos|extrato|movimenti|kontoutdrag|tiliote|wyciąg|kivonat"
    "|hareketler|выписк|κινήσεις|كشف|明細|明细|거래내역|买入|卖出|赎回|定投|výpis z úč|výpis účtu|płatności_|hesap ekst|plățile"
    "|plăți_";
// What comes in and goes out of nearly every household.
inline constexpr std::string_view HOUSEHOLD =
    "salary|payroll|wages_|paycheck|payday|gehalt|lohn_|besoldung|salaire|nómina|stipendio|palkka|palk_|atlygin"
    "|wypłata|wynagrodz|plaća_|munkabér|зарплат|заплата|راتب|משכורת|वेतन|เงินเดือน|工资|薪|給与|給料|급여|월급|groceries"
    "|supermarket|lidl|aldi|rewe_|rent_|miete_|loyer|alquiler|affitto|aluguel|husleje|hyra_|vuokra|czynsz|nájem|家賃|월세"
    "|房租|الإيجار|monthly income|einkommen|ingresos|inkomen|inkomst|indkomst|tulot_|доходы|دخل|収入|수입|childcare|crèche"
    "|guardería|školka|kinderopvang|päiväkoti|학원비|household|haushalts|hogar|kućni|huishoud|talous|家計|가계|家庭"
    "|pocket money|taschengeld|family budget|budget familial|presupuesto familiar|bilancio familiare|domowy|rodzinny"
    "|домашний бюджет|семейный|kira_|renda_|квартплат|lakbér|ενοίκιο|najam_|daycare|nursery|kindergart|børnehave"
    "|barnehage|förskola|przedszkol|żłobek|óvoda|grădiniț|kreslo_|детсад|садик|vrtić|boodschappen|dagligvarer"
    "|lebensmittel|spesa_|wpływy|emergency fund|notgroschen|aile bütçe|domácnost|háztartás|gospodarstw|gaji bulan"
    "|slip gaji|tiền lương|huur €|rodinný rozp|příjmy a výd|naše příjmy|kitaplatz|kitagebühr|elternbeitr|μισθός"
    "|μισθοδ|lønudb|min løn|erspartes|育児|ミルク|orçamento familiar|husholdningsbud|hushållsbud|kotitalouden"
    "|családi költs|bugetul famil|οικογενειακός προ|ميزانية الأسرة|ميزانية البيت|תקציב משפח|ngân sách gia|घर का बजट";
// What doctors see, give and plan.
inline constexpr std::string_view FINDINGS =
    "diagno|诊断|診断|진단|تشخيص|אבחנה|निदान|วินิจฉัย|chẩn đoán|symptom|síntoma|sintomi|tünet|症状|증상|أعراض|תסמינ|लक्षण|อาการ"
    "|triệu chứng|gejala|keluhan|beschwerden|klachten|testergebnis|befund|lelet|referto|referti|uitslag|prøvesvar"
    "|provsvar|wyniki bad|wynik bad|badani|vyšetř|vizsgálat|labs_|labor_|laborwert|test result|your result"
    "|dein ergebnis|votre résultat|tu resultado|blood test|blood group|blood type|analize|analizy|изследван|εξετάσ"
    "|tahlil|tetkik|tyrim|tutkimustul|koetulos|заключени|обследован|дослідження|检查|体检|化验|检验|検査|検診|검사|검진|血糖|血压|혈당|혈압|فحص"
    "|تحاليل|בדיקות|जाँच|रिपोर्ट|ผลตรวจ|xét nghiệm|pemeriksaan|röntgen|ultrahang|ultralyd|ultraljud|ekogra|ekg_|mri_"
    "|mrt_|rezonans|biops|histolog|hörtest|audiogr|hörverlust|dioptr|sph_|sehwert|refraktion|nachgewiesen|détecté"
    "|reactive|sehstärke|brillestyrke|synsprøve|blood pressure|blutdruck|blodtryk|blodsocker|blodsukker|blodprøve"
    "|blutzucker|ciśnienie|triag|hälsodekl|krankenakte|patientenakte|health record|medical record|hearing loss"
    "|hearing profile|hearing aid|høretab|høreapp|hørsel|schwerhör|hörgerät|perte auditive|appareil auditif|audífono"
    "|apparecchio acust|słuchu|слух_|sph/cyl|zylinder_|příznaky_|belirtiler|objawy chor|pcr_|antigentest|getestet"
    "|tested_|检测|reaktywn|blutgruppe|grupa krwi|groupe sanguin|grupo sangu|hoergeraet|体温|体重|hearing test|test auditi"
    "|test dell'udito|gehoortest|høretest|kuulot|hallásv|işitme|слуха_|שמיעה|听力|聴力|청력|thính lực|การได้ยิน|श्रवण"
    "|brillenwert|diottri|brilsterkte|synsstyrke|glasögonrec|silmälasim|度数|視力|시력|สายตา|דיופטר";
inline constexpr std::string_view MEDICINES =
    "medication|my medicines|medikamente|mes médicaments|lægemid|läkemed|lääki|ravim|vaistai|leków|léky_|lieky"
    "|lijekovi|gyógyszer|лекарств|ліки_|φάρμακ|ilaçlar|أدوية|תרופות|दवा|ยา_|obat_|用药|お薬|복약|투약|약_|prescription|refill"
    "|herhaalrecept|ricette|recetas_|receitas_|resept|ordonnance_|reçete|συνταγ|处方|処方|처방|وصفة|מרשם|ใบสั่ง|đơn thuốc"
    "|once daily|twice daily|kapsel_|zäpfchen|дозировк|dosering|dawkow|dose_|bolus|infusion|allerg|过敏|アレルギー|알레르기"
    "|حساسية|אלרגי|แพ้ยา|dị ứng|vaccination|vaccines|impfpass|impfung|rokotu|szczepieni|očkov|aşılar|прививк|щеплен"
    "|εμβόλιο|ワクチン|予防接種|疫苗|백신|접종|تطعيم|חיסונ|टीका|วัคซีน|tiêm chủng|tylenol|pills_|tabletten|tabletki|tablety_"
    "|pastillas|compresse|pillole|genommen_|taken at|dziś wzięt|medikinet|comprimés_|1 comprimé|uống thuốc";
inline constexpr std::string_view CARE =
    "dr_|mudr|gp_|д-р_|ärztin|hausarzt|fastlege|lääkär|læknir|lekar|ljekar|liječnik|orvos|huisarts|médico|médecin"
    "|врач|лікар|ιατρ|γιατρ|zdravnik|طبيب|الطبيب|دكتور|پزشک|רופא|डॉक्टर|แพทย์|หมอ|bác sĩ|dokter|医生|医师|内科|의사|전문의"
    "|sygepl|sykepl|sköters|hoitaj|pielęgn|sestra|ápoló|медсест|polikl|clinic_|fisioter|zahnarzt|dentist|zuby_|fog_"
    "|referral|remiss_|überweisung|skierowan|beutaló|treatment plan|behandling|traitement|tratamiento|tratament"
    "|leczeni|léčb|ošetřen|kezelés|tedavi|лечение|лікуванн|治疗|治療|診療|진료|علاج|טיפול|इलाज|รักษา|điều trị|perawatan"
    "|rawat inap|care home|nursing home|hospice|pflegeheim|pflegedienst|altenheim|ehpad|hemtjänst|hjemmepleje"
    "|hjemmesykepleie|thuiszorg|mantelzorg|midwif|optiker_|optometr|audiolog|logopäd|morphin|surgery|surgeon|operiert"
    "|nach op_|cirugía|chirurgien|leikkaus|zabieg|műtét|ameliyat|rehab|reha_|caregiver|caretaker|betreuer_|opiekun"
    "|pečovatel|matrona|matrone|sage-femme|położn|akušer|counselor|beratungsgespr|urgência|urgences|notaufnahme"
    "|pronto soccorso|emergency room|spoedeisende|zubař|zubní|lægen_|egen læge|lähete_|направление к"
    "|електронні направ|小児科|歯科|皮膚科|眼科|aidant_|badante|cuidador|hjemmehj|omaishoit|idősgond|îngrijire|hasta bakıcı"
    "|сиделк|φροντίδα|护工|介護|간병|ผู้ดูแล|देखभाल";
inline constexpr std::string_view APPOINTMENTS =
    "appointment|rendez-vous|arzttermin|citas_|próxima cita|consultas_|appuntament|afspra|aftaler|timebestilling"
    "|boka tid|ajanvaraus|vastaanotto|návštěv|termíny_|objednán|időpont|programare|randevu|прием_|запись к|прийом"
    "|ραντεβού|予約|예약|预约|挂号|موعد|مواعيد|תורים|תור_|अपॉइंटमेंट|นัดหมาย|lịch hẹn|janji temu|visita_|visitas_"
    "|next session|próxima sesión|checkup|follow-up|recheck|wizytę_|wizyty_|visits_|приём у|на приём|consulta médica"
    "|próxima consulta|termine_";
inline constexpr std::string_view ILLNESSES =
    "viral_|hereditary|pathogen|krebs_|borreli|prolaps|lithium|dialy|covid|immuni|kardiol|neurol|dermat|ginekol|ortopäd"
    "|ortoped|urolog|endocrin|pneumo|bronch|hepat|osteo|diabet|insulin|hyperten|asthma|infecc|inflam|hemo|гемо|colest"
    "|glycem|glucos|epilep|migrain|migren|fractur|antibio|anticorp|glaucom|anemi|гипер|糖尿|高血压|高血圧|感染|癌|胃炎|당뇨|고혈압|감염"
    "|위염|سكري|سرطان|סוכרת|סרטן|मधुमेह|कैंसर|เบาหวาน|ความดัน|มะเร็ง|demam berdarah|demens|alzheim|hypothyr";
// What ails people, and what they tell few others.
inline constexpr std::string_view BODY =
    "pain_|schmerz|buikpijn|smerter|bolest|болит_|ألم_|درد_|כאב|दर्द|ปวด|pusing|疼|痛|통증|복통|두통|a fever|high fever|feverish|fieber|febbre"
    "|feber|gorączk|лихорад|πυρετ|حمى|बुखार|ไข้|demam|发烧|発熱|발열|cough_|husten|سعال|שיעול|खांसी|咳|기침|bleeding|blutung"
    "|blut_|blod_|vérnyom|vércuk|давлен|nausea|kvalme|übelkeit|токсикоз|schwindel|rash_|jeuk_|gatal|wunde_|pansement"
    "|verband_|gestürzt|sturz_|faldt_|upadek|упала|падала|sengen|kg (|gewicht_|vægt|vekt_|体重|체중|hævelse|rygsmerter"
    "|bmi_|appetit|swelling|stitches|gereizt|müde_|erschöpf|tired_|walker_|rollator|windel|kašel_|dizziness|pijn in"
    "|dor no|боли в|боль в|головная боль|your weight|weight loss|πόνος_|πονοκέφ|bolečin|болка_";
inline constexpr std::string_view BIRTH =
    "pregnan|schwanger|embaraz|enceinte|grossesse|incinta|gravid|zwanger|raskau|těhot|terhes|gebelik|hamile|беремен"
    "|вагітн|trudnoć|حامل|הריון|गर्भ|ตั้งครรภ์|mang thai|thai kỳ|妊娠|임신|怀孕|孕|胎|cycle day|your cycle|period in"
    "|late period|menstru|monatsblut|miesiączk|месячн|ovulat|ovulač|овуля|eisprung|базаль|fertil|kinderwunsch|ivf_"
    "|embryo|follic|unprotected|onbescherm|contracep|verhüt|anticoncep|月经|生理|생리|排卵|배란|trimester|due date"
    "|geburtstermin|contraction|breech|breastf|gestillt|midwife|hebamme|jordemo|barnmorska|cramps|hiv_|cd4_|prep_"
    "|klamyd|gonorr|gonoc|sífil|herpes|std_|kicks_|ваш малыш|eizell|äggblås|parto_|geburtsplan|birth plan|stillen|bebeğ"
    "|niemowl|kojen|pille_|pilul|zyklustag|ciclo menstr|partner test|nicht reaktiv|non reactive|ciąża_|ciąży_|έγκυος"
    "|εγκυμοσύν|cyklus_|menopau|hot flush|wechseljahr|الحمل|mes règles|cycle menstr|ciclo mestr|kuukautis|adet döng"
    "|الدورة الشهرية|kinh nguyệt|ประจำเดือน|मासिक धर्म|my period|geschlechtskrank|soa-test|kønssyg|kjønnssyk|könssjuk"
    "|sukupuolit|choroby wener|pohlavní|nemi bet|венеролог|الإيدز|איידס|艾滋|性病|에이즈|โรคเอดส์|एचआईवी";
inline constexpr std::string_view MIND =
    "stimmung|humeur|estado de ánimo|stemming|humør_|mieliala|ruh hali|المزاج|気分|기분|心情|อารมณ์|anxi|angst_|ansiedad"
    "|ahdist|úzkost|тревог|panic|depres|masennu|うつ|우울|抑郁|ซึมเศร้า|suici|selvmord|selbstmord|självmord|grief|craving"
    "|urge_|sober|relapse|rückfall|traurig|thoughts|cried|crying|sleep_|schlaf_|sommeil|insomn|therap|psych|psihol|心理"
    "|カウンセ|상담|counsel|lmft|burnout|adhd|hopeless|lonely|einsam|self-harm|cut myself|without alcohol|ohne alkohol"
    "|bez alkohol|alcohol-free|uden alkohol|sans alcool|sin alcohol|sin beber|addiction|sucht_|gambl|adhs|tdah|dehb"
    "|attacco di|crise de|weinen|pleur|tried to sleep|bad thoughts|schreit|zorn|bezorgd|eetbui|binge|purge|my mood"
    "|your mood|mood log|mood score|deine stimmung|søvnvan|søvnløs|twój nastrój|настроение_|nálada_|nálady_"
    "|معالج نفسي|nhà tâm lý|मनोवैज्ञानिक";
// What goes with what is written for everybody, or for work.
inline constexpr std::string_view PUBLIC_TALK =
    "comments|commentaire|reacties|коментар|评论|コメント|댓글|تعليقات|yorumlar|artikel teilen|partager cet|les også"
    "|lesen sie auch|leia também|lue myös|czytaj t|関連記事|read more|views_|medically reviewed|standings|player_"
    "|players_|answers_|antworten_|replies|редакц|编辑：|기자_|last edited|bibliograf|abstract_|аннотац|wikipedia|podcast"
    "|источники_|references_|проверена|side effects|nebenwirkung|contre-indic|effets indésirables|log in to "
    "|sign in to |logga in för|calculator|rechner_|weather_|wetter_|redigerades";
inline constexpr std::string_view LESSONS =
    "lesson|course_|courses_|quiz_|kurs_|kurse_|opgave|lekce|урок|课程|homework|klausur|vorlesung|check answer|előadás"
    "|exam: |catalog_|renew all|alle verlängern";
inline constexpr std::string_view WORK_ON_PROGRAMS =
    "assignee|reporter_|sprint|milestone|backlog|api_|latency|dashboards_|commits_|staging|changelog|bug_|in progress"
    "|xml|wireframe|translation|glossary|console.|storybook|prototype|pipelines|campaign|keyword_|clicks_"
    "|zugewiesen an|reference_|component_|tickets_|boards_|projects_|projekte_|project_|team_|issues_|issue #"
    "|pull request|merge request|releases_|release_|surveys_|survey_|artifacts|test mode|doing_";
inline constexpr std::string_view BUSINESS =
    "mwst|umsatzsteuer|tva_|iva_|btw_|moms_|dph_|áfa_|ддс_|invoice|rechnungen|offene rechnung|facturas_|faktury_"
    "|ügyfelek|soll_|debit_|ledger|customer|clients_|kunden_|receivable|purchase order|supplier|revenue|payout"
    "|penjualan|angebot|tenant|mieter_|council_|employees|forecast|deals_|leads_|vat 19|belege_|beleg_|verein_"
    "|asociación|omzet_|facturen_|objekte_";
inline constexpr std::string_view SHOPS =
    "warenkorb|zur kasse|checkout|add to|basket|košík|kosár_|coș de|购物车|장바구니|shipping|versand|livraison|dostawa"
    "|bestell|auftrag_|commande_|objednávk|vergleich|comparat|your orders|buy it again|listings|ticket|row_|seat_"
    "|check-in from|booking|buchung|bilet|to cart|cart (|reservieren|ride_|rides_|trips_|fahrten_";
inline constexpr std::string_view MESSAGES =
    "messages_|nachricht schreiben|nachricht an|mensajes_|mensagens|messaggi_|beskeder|besked_|meldinger_|melding_"
    "|meddelanden|wiadomości|wiadomość|zprávy_|mesajlar|mesaje_|поруке|разговор|rozmowa|postfach|innboks|トーク|消息|채팅"
    "|แชท|الرسائل|viestit|pesan_|write a message|type a message|написать сообщение|napisz wiadomość|чат с|chat with";
inline constexpr std::string_view VISITORS =
    "visiting hours|sprechstunde|horaires|ωράριο|ceník|ausstellung|έκθεση|entrée|eintritt|είσοδος";
// clang-format on

} // namespace vembra::rules::page_words
