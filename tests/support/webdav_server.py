#!/usr/bin/env python3
"""Starts Apache's WebDAV at 127.0.0.1 and prints its address. Everything lies in the folder that is named; the user is
"ann" and her password "secret". The process is the server itself, so it ends with whoever ends this one.
"""
import base64
import hashlib
import os
import pathlib
import shutil
import socket
import sys

MODULES = "authn_core authn_file authz_core authz_user auth_basic dir dav dav_fs mpm_event".split()

program = shutil.which("apache2", path="/usr/sbin:/usr/bin")
if not program:
    sys.exit("There is no Apache on this machine.")
folder = pathlib.Path(sys.argv[1]).resolve()
files = folder / "files"
files.mkdir(parents=True)
if os.getuid() == 0:  # it works as another user then
    for path in (folder, files):
        path.chmod(0o777)
secret = base64.b64encode(hashlib.sha1(b"secret").digest()).decode()
(folder / "users").write_text(f"ann:{{SHA}}{secret}\n")
with socket.socket() as free:
    free.bind(("127.0.0.1", 0))
    port = free.getsockname()[1]
(folder / "apache.conf").write_text("".join(
    f"LoadModule {name}_module /usr/lib/apache2/modules/mod_{name}.so\n" for name in MODULES) + f"""
ServerRoot {folder}
ServerName localhost
Listen 127.0.0.1:{port}
PidFile {folder}/pid
ErrorLog {folder}/log
User www-data
Group www-data
DavLockDB {folder}/lock
DocumentRoot {files}
<Directory {files}>
  Dav On
  AuthType Basic
  AuthName files
  AuthUserFile {folder}/users
  Require valid-user
</Directory>
""")
print(f"http://127.0.0.1:{port}", flush=True)
os.execv(program, [program, "-X", "-f", str(folder / "apache.conf")])
