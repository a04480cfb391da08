#pragma once

// What people, settings and pages call a password in the languages of most desktops, as a part of patterns that ignore
// case. Some are parts of other words, too, and begin one here.
// clang-format off
#define PASSWORD_NAMES \
    "(?:passwor[dt]|passwd|passcode|passphrase|kennwort|mot de passe|\\bmdp\\b|contrase(?:ñ|n|ny)a|contrasinal" \
    "|\\bsenha|palavra-passe|wachtwoord|lösenord|losenord|adgangskode|kodeord|passord|salasana|lykilorð|parool" \
    "|slaptažodi|has[łl]o|heslo|geslo|lozink|zaporka|jelsz[oóa]|parol[aă]|şifre|sifre|парол[ьяа]" \
    "|лозинка|κωδικός πρόσβασης|κωδικ[όο]ς|συνθηματικό|كلمة (?:ال)?(?:مرور|سر)|رمز عبور|گذرواژه|סיסמ[הא]|पासवर्ड" \
    "|รหัสผ่าน|mật khẩu|kata (?:sandi|laluan)|密码|密碼|口令|パスワード|비밀번호|암호)"
// clang-format on
