#!/usr/bin/env python3
"""pack.py archive.zip tree bin program...

Packs the files of the folder `tree`, the programs, whose names below `bin` they keep
below /arm/bin, and the folders that a running system mounts things on. Nothing that
differs between two checkouts or machines gets in: no times, owners or modes of files.
Beside the archive stands its checksum."""
import hashlib
import sys
import zipfile
from pathlib import Path

FOLDERS = 'arm/bin bin dev env fd mnt n net proc rc/bin root srv tmp usr usr/glenda/tmp'

archive, tree, programs = Path(sys.argv[1]), Path(sys.argv[2]), Path(sys.argv[3])
contents = {name: None for name in FOLDERS.split()}
contents |= {str(f.relative_to(tree)): f.read_bytes() for f in tree.rglob('*') if f.is_file()}
contents |= {'arm/bin/' + str(Path(f).relative_to(programs)): Path(f).read_bytes() for f in sys.argv[4:]}
contents |= {str(folder): None for name in list(contents) for folder in Path(name).parents if folder.name}

with zipfile.ZipFile(archive, 'w') as out:
    for name, data in sorted(contents.items()):
        folder = data is None
        runs = folder or name.startswith('arm/bin/') or data.startswith(b'#!')
        entry = zipfile.ZipInfo(name + '/' if folder else name, (2020, 1, 1, 0, 0, 0))
        entry.create_system = 3  # modes as on Unix
        entry.external_attr = (0o40755 if folder else 0o100755 if runs else 0o100644) << 16
        out.writestr(entry, data or b'', zipfile.ZIP_DEFLATED if data else zipfile.ZIP_STORED, 9)

checksum = hashlib.sha256(archive.read_bytes()).hexdigest()
Path(f'{archive}.sha256').write_text(f'{checksum}  {archive.name}\n')
